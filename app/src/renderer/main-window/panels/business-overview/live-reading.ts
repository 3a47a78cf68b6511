// Reads the overview again regularly while the window is visible, one read at a time, and tells how old the data is.
import type { BusinessOverview } from '../../../../shared/records/basics.ts';
import { buildOverview, type OverviewModel } from './overview-model.ts';
import { hasAgents } from './reading.ts';

const POLL_MS = 15_000;
const STALE_MS = 45_000;
const DEADLINE_MS = 20_000;

type Freshness = 'offline' | 'stale' | 'loading' | 'partial' | 'fresh';

export interface Source {
  businessId: string;
  load(): Promise<BusinessOverview>;
}

/** Reads the overview regularly. Calls `onAnswer` after every read, even a failed one, and `onTick` every second. */
export function liveReading({ businessId, load }: Source, onAnswer: () => void, onTick: () => void) {
  const known = { model: undefined as OverviewModel | undefined, lastSuccess: 0, failed: false, busy: false };
  let destroyed = false;
  let deadline: number | undefined;

  async function refresh() {
    if (destroyed || known.busy) return;
    known.busy = true;
    onTick();
    const tooLate = new Promise<null>(
      (resolve) => (deadline = window.setTimeout(resolve, DEADLINE_MS, null)),
    );
    // whatever went wrong, the owner only sees "offline" and the time of the last data
    const data = await Promise.race([load().catch(() => null), tooLate]);
    clearTimeout(deadline);
    if (destroyed) return;
    known.busy = false;
    known.failed = !hasAgents(data?.roster) && !hasAgents(data?.operations);
    if (data && !known.failed) {
      known.model = buildOverview({ ...data, businessId });
      known.lastSuccess = Date.now();
    }
    onAnswer();
  }

  function freshness(): Freshness {
    if (known.failed) return 'offline';
    if (!known.model) return 'loading';
    if (Date.now() - known.lastSuccess >= STALE_MS) return 'stale';
    return known.model.coverage === 'partial' ? 'partial' : 'fresh';
  }

  const poll = () => void (document.hidden || refresh());
  const timers = [setInterval(poll, POLL_MS), setInterval(onTick, 1000)];
  document.addEventListener('visibilitychange', poll);

  function destroy() {
    destroyed = true;
    timers.forEach(clearInterval);
    clearTimeout(deadline);
    document.removeEventListener('visibilitychange', poll);
  }
  return { known: known as Readonly<typeof known>, refresh, freshness, destroy };
}
