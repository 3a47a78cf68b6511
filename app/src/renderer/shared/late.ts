// What the first view doesn't show costs the start nothing but its row: `late(() => import('./the-panel.ts'))`.
// The sheets that such a module imports come with it, and are in the page before it runs.
//
// The late module imports its own sheet, and nothing early imports either. `late` itself tells a failed load. Use
// `loadAtIdle` only for what has to open within two frames.
import { holdKeys } from './held-keys.ts';
import { listeners } from './listeners.ts';
import { whenRested } from './when-idle.ts';

export interface Late<Module> {
  /** For what the owner opens. Openings keep their order, and keys pressed meanwhile go to what has opened. */
  open<Answer>(show: (module: Module) => Answer): Promise<Awaited<Answer>>;
  /** For what comes by itself, while the owner may be typing elsewhere. */
  use<Answer>(run: (module: Module) => Answer): Promise<Awaited<Answer>>;
  /** For news that matter only to a module that was asked for already. Loads nothing. */
  tell(run: (module: Module) => unknown): Promise<void>;
}

/** The newest opening that still waits for its module. */
let opening: Promise<unknown> | undefined;
const wantedAtIdle: Late<unknown>[] = [];
const wantedAtRest: Late<unknown>[] = [];
const notOpened = listeners();

/** What the owner asked for could not be loaded. Its `open` fails too, and so reaches the crash log. */
export const onNotOpened = notOpened.add;

/** `start` runs once, when the module has arrived. From then on nothing waits: each call runs in its own turn. */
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
      queueMicrotask(releaseKeys); // by then it has taken the focus
    }
    return await shown;
  }

  return { open, use, tell: async (run) => void (loading && (await use(run))) };
}

/**
 * Only for what must stand within two frames of its first call, or is too long to come in time. All else waits until it is
 * wanted. What `isLong` holds the page for several frames as it arrives, and comes when no click is to be expected.
 */
export function loadAtIdle(feature: Late<unknown>, { isLong = false } = {}) {
  (isLong ? wantedAtRest : wantedAtIdle).push(feature);
}

/** One at a time, so that the owner's first click never waits behind all of them. */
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
