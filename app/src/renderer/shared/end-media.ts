/**
 * Closes a player's connection. Pausing and removing the player isn't enough, and the browser allows only six
 * connections per origin.
 */
export function endMedia(media: HTMLMediaElement) {
  media.pause();
  media.removeAttribute('src');
  media.load();
}
