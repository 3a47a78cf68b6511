// Remembers the place and state of a window, as set by the app or changed by the owner.
import type { Bounds, ScreenDisplay } from './types.ts';

type WindowState = 'normal' | 'maximized' | 'minimized';

/** The place in the browser's own format. */
export interface BrowserPlace {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
  windowState?: WindowState | 'fullscreen';
}

export type WindowPlace = ReturnType<typeof makeWindowPlace>;

export function makeWindowPlace(size: { width: number; height: number }) {
  let bounds: Bounds = { x: 60, y: 60, ...size };
  let isPlaced = false; // a window without a place is centred when it is created
  let state: WindowState = 'normal';
  let beforeMinimised: WindowState = 'normal';
  let isShown = false;
  let isUnseen = false;

  const place = {
    bounds: () => ({ ...bounds }),
    /** Whether the window is shown. True also while it is minimised. */
    isShown: () => isShown,
    isMinimised: () => state === 'minimized',
    /** Whether the window was created hidden and has never been shown. */
    isUnseen: () => isUnseen,

    /**
     * The place and state in which the window is created. The browser shows each new window at once, maximised if the
     * last one was. So a window that shouldn't appear maximised is created minimised, if the desktop can then hide it.
     */
    toBeMade(displays: ScreenDisplay[], canHide: boolean) {
      if (!isPlaced) place.centre(displays);
      isUnseen = canHide && !(isShown && state === 'maximized');
      return { ...place.toBeSet(), windowState: isUnseen ? 'minimized' : state };
    },
    toBeSet: () => ({ left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height }),

    centre(displays: ScreenDisplay[]) {
      const area = displays.find(({ primary }) => primary)?.workArea ?? {
        x: 0,
        y: 0,
        width: 1440,
        height: 900,
      };
      const { width, height } = bounds;
      bounds = {
        width,
        height,
        x: area.x + Math.max(0, Math.round((area.width - width) / 2)),
        y: area.y + Math.max(0, Math.round((area.height - height) / 2)),
      };
      isPlaced = true;
    },
    change(next: Partial<Bounds>) {
      bounds = { ...bounds, ...next };
      isPlaced ||= next.x !== undefined;
    },
    /** Remembers the place and state that the browser has reported. Ignores minimised and full-screen windows. */
    note({ left = 0, top = 0, width = 0, height = 0, windowState = 'normal' }: BrowserPlace) {
      if (windowState === 'maximized' || windowState === 'normal') state = windowState;
      if (windowState === 'normal') bounds = { x: left, y: top, width, height };
    },

    show() {
      const was = { hidden: !isShown, minimised: state === 'minimized' };
      isShown = true;
      place.restore();
      return was;
    },
    /** The states that the app must set after `show`. If the desktop has shown the window, it restores some of them. */
    toFollowShowing(was: { minimised: boolean }, byDesktop: boolean): WindowState[] {
      const isLeftToUs = isUnseen || !byDesktop;
      isUnseen = false;
      return [
        ...(was.minimised && !byDesktop ? ['normal' as const] : []),
        ...(state === 'maximized' && isLeftToUs ? [state] : []),
      ];
    },
    /** Returns whether the window was shown before. */
    hide() {
      const wasShown = isShown;
      isShown = false;
      return wasShown;
    },
    minimise() {
      if (state !== 'minimized') beforeMinimised = state;
      state = 'minimized';
    },
    restore() {
      if (state === 'minimized') state = beforeMinimised;
    },
    maximise: () => void (state = 'maximized'),
  };
  return place;
}
