// Loads a module only when it is needed, so that it doesn't slow down the start: `late(() =>
// import('./the-panel.ts'))`. Its style sheets, which it must import itself, are in the page before it runs. No module
// loaded at the start may import the module or the sheet. `late` reports a failed load itself.
import { holdKeys } from './held-keys.ts';
import { listeners } from './listeners.ts';
import { whenRested } from './when-idle.ts';

export interface Late<Module> {
  /** Shows something that the owner opens. Openings run in order, and keys pressed meanwhile go to the opened view. */
  open<Answer>(show: (module: Module) => Answer): Promise<Awaited<Answer>>;
  /** Runs something that opens by itself, while the owner may be typing elsewhere. */
  use<Answer>(run: (module: Module) => Answer): Promise<Awaited<Answer>>;
  /** Passes on news that matter only if the module was already requested. Doesn't load the module. */
  useIfRequested(run: (module: Module) => unknown): Promise<void>;
}

/** The latest call of `open` that still waits for its module. */
let opening: Promise<unknown> | undefined;
const wantedAtIdle: Late<unknown>[] = [];
const wantedAtRest: Late<unknown>[] = [];
const notOpened = listeners();

/** The listener is called when something that the owner opens can't be loaded. `open` throws as well. */
export const onNotOpened = notOpened.add;

/** Loads a module when it is first needed. `start` runs once, before anything else gets the module. */
export function late<Module>(load: () => Promise<Module>, start?: (module: Module) => void): Late<Module> {
  let module: Module | undefined;
  let loading: Promise<Module> | undefined;

  const arrival = () =>
    (loading ??= load().then(
      (loaded) => {
        start?.(loaded);
        return (module = loaded);
      },
      (failure: unknown) => {
        loading = undefined;
        throw failure;
      },
    ));

  async function use<Answer>(run: (module: Module) => Answer): Promise<Awaited<Answer>> {
    return await run(module ?? (await arrival()));
  }

  async function open<Answer>(show: (module: Module) => Answer): Promise<Awaited<Answer>> {
    if (module && !opening) return await show(module);
    const releaseKeys = holdKeys();
    const own = (opening = Promise.allSettled([arrival(), opening]));
    const [arrived] = await own;
    if (opening === own) opening = undefined;
    let shown: Answer;
    try {
      if (arrived.status === 'rejected') {
        notOpened.tell();
        throw arrived.reason;
      }
      shown = show(arrived.value);
    } finally {
      queueMicrotask(releaseKeys); // by then the view has taken the focus
    }
    return await shown;
  }

  return { open, use, useIfRequested: async (run) => void (loading && (await use(run))) };
}

/**
 * Loads a module when the page is idle. Use it only for a module that must open within two frames or loads slowly.
 * `isLong` is for a module that blocks the page for several frames: it is loaded when the owner pauses.
 */
export function loadAtIdle(feature: Late<unknown>, { isLong = false } = {}) {
  (isLong ? wantedAtRest : wantedAtIdle).push(feature);
}

/** Loads one module at a time, so that a click never waits for all of them. */
export async function loadWhileIdle() {
  const load = (feature: Late<unknown>) => feature.use(() => {}).catch(reportError);
  for (let next; (next = wantedAtIdle.shift());) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    await load(next);
  }
  for (let next; (next = wantedAtRest.shift());) {
    await whenRested();
    await load(next);
  }
}
