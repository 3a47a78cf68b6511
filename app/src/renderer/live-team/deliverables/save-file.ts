/** In the app `href` has to be the file's own path: the save dialog knows nothing of this page's memory. */
export function saveFile(href: string, download: string) {
  Object.assign(document.createElement('a'), { href, download }).click();
}
