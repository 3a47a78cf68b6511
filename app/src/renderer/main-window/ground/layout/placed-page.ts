// Places a separate page, such as the live team or the preview of a website. The main process shows it above everything
// that the window's own page draws. So the separate page is kept on the rectangle of an element, and hidden while the
// element isn't on screen or a dialog or menu is open.
import type { PageRect } from '../../../../shared/page-rect.ts';
import { onMainArea } from './main-area.ts';
import { isOverlayOpen, onOverlays } from './overlays.ts';

/**
 * Shows, moves and hides the page through the main process. These functions have to handle their failures:
 * `placedPage` ignores them.
 */
interface PageMover {
  /** Shows the page. Called if the page was hidden or is new. */
  show(rect: PageRect): Promise<unknown>;
  move(rect: PageRect): Promise<unknown>;
  hide(): Promise<unknown>;
}

interface PlacedPage {
  /** From now on, the page follows this element. */
  keepOn(element: HTMLElement, radius?: number): void;
  /** Hides the page and stops following the element. */
  release(): void;
  /** Places the page again even if the element hasn't moved. Call this when the window around it has changed. */
  sendAgain(): void;
  /** Hides the page until the returned function is called, for example while something is dragged over it. */
  stepAside(): () => void;
  isShown(): boolean;
}

/** The separate pages that now cover a part of this page. */
const inSight = new Set<PageMover>();
export const isPageInSight = () => inSight.size > 0;
/** Sets the attribute by which the stylesheet shows toasts where no separate page covers them. */
const markWindow = () => void document.documentElement.toggleAttribute('data-page-in-sight', isPageInSight());

const SMALLEST = 40;
/** An element that moves without changing its size sends no event, so its position is checked this often. */
const LOOK_EVERY_MS = 200;

export function placedPage(mover: PageMover): PlacedPage {
  let kept: { element: HTMLElement; radius: number; stopWatching(): void } | undefined;
  /** Where the page is shown; undefined while the page is hidden. */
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
    const sizes = new ResizeObserver(sync); // also called when the element is hidden or shown again
    sizes.observe(element);
    // sends the rectangle in the next frame, when everything else has reacted to the change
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
