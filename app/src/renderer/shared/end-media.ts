/** Closes a player's connection. Pausing and removing it isn't enough, and only six are allowed per origin. */
export function endMedia(media: HTMLMediaElement) {
  media.pause();
  media.removeAttribute('src');
  media.load();
}
