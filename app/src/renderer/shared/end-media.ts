/** A player that is only paused and removed keeps its connection, and the origin has just six. */
export function endMedia(media: HTMLMediaElement) {
  media.pause();
  media.removeAttribute('src');
  media.load();
}
