/** Closes a player's connection. Removing the player isn't enough, and the browser allows only six per origin. */
export function endMedia(media: HTMLMediaElement) {
  media.pause();
  media.removeAttribute('src');
  media.load();
}
