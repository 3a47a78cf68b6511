// Where a window stands and whether it is in sight: as it was asked for, and as the owner or the desktop has changed it.
import type { Bounds, ScreenDisplay } from './types.ts';

export type WindowState = 'normal' | 'maximized' | 'minimized';

/** As the browser has it. */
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
  let isPlaced = false; // else centred when it is made
  let state: WindowState = 'normal';
  let beforeMinimised: WindowState = 'normal';
  let isShown = false;
  let isUnseen = false;

  const place = {
    bounds: () => ({ ...bounds }),
    /** Also while it is minimised. */
    isShown: () => isShown,
    isMinimised: () => state === 'minimized',
    /** It was made out of sight, and has stayed there. */
    isUnseen: () => isUnseen,

    /**
     * The browser shows every window it makes, maximised if the last one was. So only one that is wanted that way is made
     * in sight; any other is made minimised, then hidden and put in order, where the desktop can do that.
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
    /** The owner or the desktop has moved, resized or maximised it. */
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
    /** The states that the browser has to give it then. A desktop that shows windows restores them too. */
    toFollowShowing(was: { minimised: boolean }, byDesktop: boolean): WindowState[] {
      const isLeftToUs = isUnseen || !byDesktop;
      isUnseen = false;
      return [
        ...(was.minimised && !byDesktop ? ['normal' as const] : []),
        ...(state === 'maximized' && isLeftToUs ? [state] : []),
      ];
    },
    /** Whether that changes anything. */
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
