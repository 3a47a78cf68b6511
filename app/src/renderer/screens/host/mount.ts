// How the window mounts a screen. Loaded with the first screen, together with the styles that all screens share.
import './host.css';
import { makeCtx, type Screen } from './context.ts';
import { refreshes } from './refreshing.ts';
import type { MountedScreen, ScreenOpening } from './screen.ts';

/** The signal in the screen's context is aborted when `destroy` is called, or at once if building the screen fails. */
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

/** Refreshes the screen, then those of its views that the screen hasn't refreshed itself. */
function refreshAll(own: () => unknown) {
  const at = performance.now();
  const done = own();
  refreshes.tell(at);
  return done;
}
