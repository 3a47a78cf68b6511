/**
 * The clock of a page that becomes a video. Time stands still until `__qvSeek` sets it, also for animations and videos.
 * The page gets this function as source text, so it can use nothing from outside itself.
 */
import type { PageAudio } from './page-audio.ts';

interface Timeline {
  pause(): unknown;
  time?(seconds: number, quiet: boolean): unknown;
  seek?(seconds: number, quiet: boolean): unknown;
}

export interface ClockedWindow {
  __qvSeek(ms: number): void;
  __qvSeekAsync(ms: number): Promise<true>;
  __qvReady(): Promise<true>;
  __qvAudio(): PageAudio[];
  __qvRealRaf(callback: FrameRequestCallback): number;
  __timelines?: object;
  gsap?: { globalTimeline?: Timeline };
  renderFrame?(seconds: number): unknown;
}

function installClock() {
  const page = window as unknown as ClockedWindow & Record<string, unknown>;
  if ('__qvSeek' in window) return;
  const LONGEST_WAIT = 4000;
  const installedAt = Date.now();
  const realTimeout = window.setTimeout.bind(window);
  page.__qvRealRaf = window.requestAnimationFrame.bind(window);
  let now = 0;
  let lastId = 0;
  let callbacks = new Map<number, FrameRequestCallback>();
  /** Elements that didn't load in time. Pictures that are drawn later don't wait for these elements. */
  const givenUp = new WeakSet<Element>();
  const moved = new WeakSet<Element>();

  performance.now = () => now;
  Date.now = () => installedAt + now;
  window.requestAnimationFrame = (callback) => {
    callbacks.set(++lastId, callback);
    return lastId;
  };
  window.cancelAnimationFrame = (id) => void callbacks.delete(id);
  for (const name of ['WebSocket', 'RTCPeerConnection', 'webkitRTCPeerConnection', 'EventSource']) {
    attempt(() => delete page[name]);
    attempt(() => (page[name] = undefined));
  }
  const rule = document.createElement('style');
  rule.textContent = '[data-qv-off] { visibility: hidden !important; }';
  (document.head ?? document.documentElement).append(rule);

  function attempt(step: () => unknown) {
    try {
      step();
    } catch {
      // ignored, since an error in one part of the page must not stop the other parts
    }
  }

  function numberOf(element: Element, names: string[], otherwise: number): number {
    const given = names.map((name) => element.getAttribute(name)).find((value) => value !== null);
    const read = given ? Number(given) : NaN;
    return Number.isFinite(read) ? read : otherwise;
  }

  const startOf = (element: Element) => numberOf(element, ['data-start'], 0);
  const mediaStartOf = (element: Element) => numberOf(element, ['data-media-start', 'data-trim-start'], 0);

  const pause = (ms: number) => new Promise((resolve) => realTimeout(resolve, ms));

  function happens(target: EventTarget, event: string): Promise<boolean> {
    return new Promise((resolve) => {
      target.addEventListener(event, () => resolve(true), { once: true });
      realTimeout(() => resolve(false), LONGEST_WAIT);
    });
  }

  page.__qvSeek = (ms) => {
    now = ms;
    const seconds = ms / 1000;
    const due = callbacks;
    callbacks = new Map();
    for (const callback of due.values()) attempt(() => callback(now));
    for (const animation of document.getAnimations()) {
      attempt(() => {
        animation.pause();
        animation.currentTime = ms;
      });
    }
    attempt(() => {
      const whole = page.gsap?.globalTimeline;
      whole?.pause();
      whole?.time?.(seconds, false);
    });
    for (const timeline of Object.values(page.__timelines ?? {}) as Timeline[]) {
      attempt(() => {
        timeline.pause();
        timeline.seek?.(seconds, false);
      });
    }
    for (const element of document.querySelectorAll('.clip[data-start], [data-start][data-duration]')) {
      if (element instanceof HTMLAudioElement) continue;
      const start = startOf(element);
      const isOn = seconds >= start && seconds < start + numberOf(element, ['data-duration'], Infinity);
      if (element.hasAttribute('data-qv-off') === isOn) element.toggleAttribute('data-qv-off', !isOn);
    }
    attempt(() => page.renderFrame?.(seconds));
  };

  async function bringTo(video: HTMLVideoElement, seconds: number) {
    video.muted = true;
    video.pause();
    if (givenUp.has(video)) return;
    const isKnown = video.readyState >= HTMLMediaElement.HAVE_METADATA;
    if (!isKnown && !(await happens(video, 'loadedmetadata'))) return void givenUp.add(video);
    const { duration, loop } = video;
    let target =
      (seconds - startOf(video)) * numberOf(video, ['data-playback-rate'], 1) + mediaStartOf(video);
    target = Math.max(0, target);
    if (duration > 0) target = loop ? target % duration : Math.max(0, Math.min(target, duration - 0.001));
    // a video whose time was never set may have drawn nothing yet, so its time is set in any case
    if (moved.has(video) && Math.abs(video.currentTime - target) <= 0.0005) return;
    moved.add(video);
    const arrived = happens(video, 'seeked');
    video.currentTime = target;
    await arrived;
  }

  async function loaded(image: HTMLImageElement) {
    if (image.complete || givenUp.has(image)) return;
    if (!(await Promise.race([happens(image, 'load'), happens(image, 'error')]))) givenUp.add(image);
  }

  const fontsReady = () => document.fonts.ready.catch(() => {});

  page.__qvSeekAsync = async (ms) => {
    page.__qvSeek(ms);
    await Promise.all([
      ...[...document.querySelectorAll('video')].map((video) => bringTo(video, ms / 1000).catch(() => {})),
      ...[...document.images].map(loaded),
    ]);
    // this lays out the page: fonts are only requested when their first text is laid out
    void document.documentElement.offsetWidth;
    if (document.fonts.status !== 'loaded') await Promise.race([fontsReady(), pause(LONGEST_WAIT)]);
    return true;
  };

  page.__qvReady = async () => {
    if (document.readyState !== 'complete')
      await new Promise((resolve) => window.addEventListener('load', resolve, { once: true }));
    await fontsReady();
    for (const frame of document.querySelectorAll('iframe')) {
      try {
        await (frame.contentWindow as unknown as ClockedWindow | null)?.__qvReady?.();
      } catch {
        // ignored, since this page can't call the clock of an <iframe> from another origin
      }
    }
    return true;
  };

  page.__qvAudio = () =>
    [...document.querySelectorAll<HTMLAudioElement>('audio[src]')].map((sound) => ({
      src: sound.src,
      start: startOf(sound),
      media_start: mediaStartOf(sound),
      duration: numberOf(sound, ['data-duration'], 0),
      volume: numberOf(sound, ['data-volume', 'volume'], 1),
    }));
}

const CLOCK = `(${installClock.toString()})();`;

/** Adds the clock to the page as its first script. */
export function withClock(html: string): string {
  const script = `<script>${CLOCK}</script>`;
  const after = (tag: RegExp, added: string) => html.replace(tag, (found) => found + added);
  const head = /<head(\s[^>]*)?>/i;
  if (head.test(html)) return after(head, script);
  const start = `<head><meta charset="utf-8">${script}</head>`;
  const root = /<html(\s[^>]*)?>/i;
  if (root.test(html)) return after(root, start);
  return `<!doctype html><html>${start}<body>${html}</body></html>`;
}
