/** Closes a player's connection, of which the browser allows six per origin. Removing the player isn't enough. */
export function endMedia(media: HTMLMediaElement) {
  media.pause();
  media.removeAttribute('src');
  media.load();
}
