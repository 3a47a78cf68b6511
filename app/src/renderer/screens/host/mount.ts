// The window's way into the host. It is fetched with the first screen, and brings the styles that all screens share.
import './host.css';
import { makeCtx, type Screen } from './context.ts';
import type { MountedScreen, ScreenOpening } from './screen.ts';

/** The answer's `destroy` fires the screen's signal first. A mount that throws has left at once. */
export function mountScreen(screen: Screen, root: HTMLElement, opening: ScreenOpening): MountedScreen {
  const life = new AbortController();
  try {
    const mounted = screen.mount(root, makeCtx(opening, life.signal)) ?? {};
    return {
      ...mounted,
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
