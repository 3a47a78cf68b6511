// Plays one video: tells its position for every frame, seeks, and at the end closes the connection that loads it.
import { endMedia } from '../../../shared/end-media.ts';

interface Heard {
  /** Called for every frame while the video plays, and after each seek. */
  moved(): void;
  /** Called when the video plays or stops, knows its length, or can't be played. */
  changed(): void;
}

export type Player = ReturnType<typeof playVideo>;

export function playVideo(video: HTMLVideoElement, { moved, changed }: Heard) {
  let frame = 0;
  let isBroken = false;
  /** The next position to seek, after the seek that is under way. */
  let next: number | undefined;

  function follow() {
    moved();
    frame = requestAnimationFrame(follow);
  }
  function stopFollowing() {
    cancelAnimationFrame(frame);
    frame = 0;
  }
  const toggle = () => void (video.paused ? video.play().catch(() => {}) : video.pause()); // `onerror` tells why

  video.onclick = toggle;
  video.onplay = () => {
    stopFollowing();
    follow();
    changed();
  };
  video.onpause = () => {
    stopFollowing();
    moved();
    changed();
  };
  video.ontimeupdate = () => frame || moved();
  video.onloadedmetadata = changed;
  video.onseeked = () => {
    if (next !== undefined) video.currentTime = next;
    next = undefined;
  };
  video.onerror = () => {
    isBroken = true;
    changed();
  };

  return {
    video,
    toggle,
    pause: () => video.pause(),
    isPlaying: () => !video.paused,
    isBroken: () => isBroken,
    time: () => next ?? video.currentTime,
    length: () => (Number.isFinite(video.duration) ? video.duration : 0),
    /** Seeks to one position at a time: another seek before the first has ended may freeze the picture. */
    seek(seconds: number) {
      video.pause();
      const last = (Number.isFinite(video.duration) ? video.duration : seconds) - 0.05;
      const to = Math.max(0, Math.min(seconds, last));
      if (video.seeking) next = to;
      else video.currentTime = to;
      moved();
    },
    end() {
      stopFollowing();
      video.onerror = video.onpause = video.onseeked = null;
      endMedia(video);
    },
  };
}
