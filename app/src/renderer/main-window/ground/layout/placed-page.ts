// A page of its own lies above everything this page draws. This keeps it on an element's rectangle, and out of sight
// while the element is not on screen or a dialog or menu is open.
import type { PageRect } from '../../../../shared/page-rect.ts';
import { onMainArea } from './main-area.ts';
import { isOverlayOpen, onOverlays } from './overlays.ts';

/** How the main process is told. Failures are ignored here; whoever has something to say about one catches it first. */
export interface PageMover {
  /** The page was out of sight, or is new. */
  show(rect: PageRect): Promise<unknown>;
  move(rect: PageRect): Promise<unknown>;
  hide(): Promise<unknown>;
}

export interface PlacedPage {
  /** From now on the page lies on this element. */
  keepOn(element: HTMLElement, radius?: number): void;
  /** Hides the page and stops looking. */
  release(): void;
  /** Sends the rectangle also when it is the same: the window around it has changed. */
  sendAgain(): void;
  /** Hides the page until the answer is called, for a drag that passes over it. */
  stepAside(): () => void;
  isShown(): boolean;
}

/** Those that are in sight now. */
const inSight = new Set<PageMover>();
export const isPageInSight = () => inSight.size > 0;
/** The style keeps what has to be seen out from under them. */
const markWindow = () => void document.documentElement.toggleAttribute('data-page-in-sight', isPageInSight());

const SMALLEST = 40;
/** An element that moves and keeps its size tells nobody. */
const LOOK_EVERY_MS = 200;

export function placedPage(mover: PageMover): PlacedPage {
  let kept: { element: HTMLElement; radius: number; stopWatching(): void } | undefined;
  /** Only while the page is shown. */
  let shown: { key: string; timer: number } | undefined;
  const steppedAsideFor = new Set<symbol>();

  function wantedRect(): PageRect | undefined {
    if (!kept || steppedAsideFor.size || isOverlayOpen()) return undefined;
    const { x, y, width, height } = kept.element.getBoundingClientRect();
    return Math.min(width, height) < SMALLEST ? undefined : { x, y, width, height, radius: kept.radius };
  }

  function sync() {
    const rect = wantedRect();
    const key = rect ? Object.values(rect).map(Math.round).join() : '';
    if (rect && !shown) {
      shown = { key, timer: window.setInterval(sync, LOOK_EVERY_MS) };
      inSight.add(mover);
      markWindow();
      mover.show(rect).catch(() => {});
    } else if (rect && shown && shown.key !== key) {
      shown.key = key;
      mover.move(rect).catch(() => {});
    } else if (!rect && shown) {
      clearInterval(shown.timer);
      shown = undefined;
      inSight.delete(mover);
      markWindow();
      mover.hide().catch(() => {});
    }
  }

  function sendAgain() {
    if (shown) shown.key = '';
    sync();
  }

  function watch(element: HTMLElement) {
    const sizes = new ResizeObserver(sync); // also tells when it is no longer displayed, and when it is again
    sizes.observe(element);
    // in the next frame, when everybody else who heard of the change has moved
    const afterOthers = () => void requestAnimationFrame(sendAgain);
    const ending = new AbortController();
    for (const change of ['resize', 'desktop-language-change']) {
      window.addEventListener(change, afterOthers, { signal: ending.signal });
    }
    const stops = [() => sizes.disconnect(), () => ending.abort(), onOverlays(sync), onMainArea(afterOthers)];
    return () => stops.forEach((stop) => stop());
  }

  return {
    keepOn(element, radius = 0) {
      kept?.stopWatching();
      kept = { element, radius, stopWatching: watch(element) };
      sendAgain();
    },
    release() {
      kept?.stopWatching();
      kept = undefined;
      sync();
    },
    sendAgain,
    stepAside() {
      const request = Symbol();
      steppedAsideFor.add(request);
      sync();
      return () => {
        steppedAsideFor.delete(request);
        sync();
      };
    },
    isShown: () => shown !== undefined,
  };
}
