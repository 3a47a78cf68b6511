/** Saves a file. In the app `href` must be the file's path: the save dialog can't read this page's object URLs. */
export function saveFile(href: string, download: string) {
  Object.assign(document.createElement('a'), { href, download }).click();
}
