/**
 * Draws captions and overlays in a page that is laid over the video. The page gets this function as source text, so it
 * can use nothing from outside itself.
 */
import type { ClockedWindow } from '../pages/clock.ts';

export interface LayerData {
  pages: [
    start: number,
    end: number,
    rtl: 0 | 1,
    words: [text: string, start: number, end: number, keyword: 0 | 1][],
  ][];
  overlays: [frameId: string, start: number, duration: number][];
  style: string;
}

export function runLayer({ pages, overlays, style }: LayerData) {
  const layer = window as unknown as ClockedWindow & { __qvLook?: string };
  const container = document.getElementById('captions')!;
  const growsActive = style === 'bold' || style === 'karaoke';
  const seekClock = layer.__qvSeekAsync;
  let painted: LayerData['pages'][number] | undefined;

  const easeOut = (x: number) => 1 - (1 - Math.min(Math.max(x, 0), 1)) ** 3;

  function build(page: LayerData['pages'][number]) {
    const [, , rtl, words] = page;
    const box = document.createElement('div');
    box.className = 'box';
    box.dir = rtl ? 'rtl' : 'ltr';
    box.lang = rtl ? 'he' : 'en';
    for (const [text, , , keyword] of words) {
      const word = document.createElement('span');
      word.textContent = text;
      word.classList.toggle('keyword', keyword === 1);
      box.append(word);
    }
    container.append(box);
  }

  /** Draws the captions at time `t`. Returns a text that changes whenever the captions look different. */
  function paint(t: number): string {
    const page = pages.find(([start, end]) => start <= t && t < end);
    if (page !== painted) {
      container.replaceChildren();
      if (page) build(page);
      painted = page;
    }
    const box = container.firstElementChild as HTMLElement | null;
    if (!page || !box) return '';
    const [start, end, , words] = page;
    const age = t - start;
    const k = easeOut(age / 0.14);
    box.style.opacity = String(Math.min(1, age / 0.06));
    box.style.transform = `translateY(${((1 - k) * 0.12).toFixed(4)}em) scale(${(0.9 + 0.1 * k).toFixed(4)})`;
    const looks = words.map(([, from, to], index) => {
      const word = box.children[index] as HTMLElement;
      const isActive = t >= from && t < Math.max(to, words[index + 1]?.[1] ?? end);
      word.classList.toggle('active', isActive);
      word.classList.toggle('later', t < from);
      const scale = isActive && growsActive ? 1.08 - 0.03 * easeOut((t - from) / 0.09) : 1;
      word.style.transform = scale === 1 ? '' : `scale(${scale.toFixed(4)})`;
      return word.className + word.style.transform;
    });
    return [pages.indexOf(page), box.style.opacity, box.style.transform, ...looks].join('|');
  }

  layer.__qvSeekAsync = async (ms) => {
    const t = ms / 1000;
    const captions = paint(t);
    await seekClock(ms); // `seekClock` also waits for the captions' font
    let isAlone = true;
    await Promise.all(
      overlays.map(async ([id, start, duration]) => {
        const frame = document.getElementById(id) as HTMLIFrameElement;
        const isShown = t >= start && t < start + duration;
        frame.style.visibility = isShown ? 'visible' : 'hidden';
        if (!isShown) return;
        isAlone = false;
        await (frame.contentWindow as unknown as ClockedWindow).__qvSeekAsync?.((t - start) * 1000);
      }),
    );
    layer.__qvLook = isAlone ? captions : undefined;
    return true;
  };
}
