// The window's way into the host. It is fetched with the first screen, and brings the styles that all screens share.
import './host.css';
import { makeCtx, type Screen } from './context.ts';
import { refreshes } from './refreshing.ts';
import type { MountedScreen, ScreenOpening } from './screen.ts';

/** The answer's `destroy` fires the screen's signal first. A mount that throws has left at once. */
export function mountScreen(screen: Screen, root: HTMLElement, opening: ScreenOpening): MountedScreen {
  const life = new AbortController();
  try {
    const mounted = screen.mount(root, makeCtx(opening, life.signal)) ?? {};
    const { refresh } = mounted;
    return {
      ...mounted,
      refresh: refresh && (() => refreshAll(refresh)),
      destroy() {
        life.abort();
        mounted.destroy?.();
      },
    };
  } catch (failure) {
    life.abort();
    throw failure;
  }
}

/** The screen's own refresh first: what it has read again by itself isn't read twice. */
function refreshAll(own: () => unknown) {
  const at = performance.now();
  const done = own();
  refreshes.tell(at);
  return done;
}
