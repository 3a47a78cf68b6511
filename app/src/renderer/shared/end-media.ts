/**
 * Stops a player and closes its connection. Pausing and removing it isn't enough, and a page has only six connections
 * per origin.
 */
export function endMedia(media: HTMLMediaElement) {
  media.pause();
  media.removeAttribute('src');
  media.load();
}
