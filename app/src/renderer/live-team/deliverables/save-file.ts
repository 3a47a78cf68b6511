/**
 * Saves a file. In the app `href` has to be the file's own path: the save dialog can't read object URLs of this page.
 */
export function saveFile(href: string, download: string) {
  Object.assign(document.createElement('a'), { href, download }).click();
}
