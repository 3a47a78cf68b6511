// The runs of each automation whose runs the owner has opened. The list of automations keeps them up to date.
import type { Automation, Run } from './records.ts';
import type { automationRoutes } from './routes.ts';

interface ShownRuns {
  runs?: Run[];
  total: number;
  isLoading: boolean;
  isOpen: boolean;
}

interface Ways {
  changed(): void;
  fail(failure: unknown): void;
}

export function shownRuns(routes: ReturnType<typeof automationRoutes>, { changed, fail }: Ways) {
  const shown = new Map<string, ShownRuns>();

  const of = ({ id, runCount }: Pick<Automation, 'id' | 'runCount'>): ShownRuns =>
    shown.get(id) ?? { total: runCount, isLoading: false, isOpen: false };
  function put(item: Automation, told: Partial<ShownRuns>) {
    shown.set(item.id, { ...of(item), ...told });
    changed();
  }

  async function load(item: Automation, isMore = false) {
    const { runs: before = [], isLoading } = of(item);
    if (isLoading) return;
    put(item, { isLoading: true });
    try {
      const { runs, total } = await routes.runs(item.id, isMore ? before.length : 0);
      // new runs move older ones down the list, so the platform may send some of them again
      const known = new Set(isMore ? before.map(({ id }) => id) : []);
      const fresh = runs.filter(({ id }) => !known.has(id));
      put(item, { runs: isMore ? [...before, ...fresh] : runs, total: runs.length ? total : before.length });
    } catch (failure) {
      fail(failure);
    }
    put(item, { isLoading: false });
  }

  return {
    of,
    load,
    toggle(item: Automation) {
      const { isOpen, runs } = of(item);
      put(item, { isOpen: !isOpen });
      if (!isOpen && !runs) void load(item);
    },
    /** Updates the loaded runs from the list of automations. */
    take(automations: readonly Automation[]) {
      for (const { id, recentRuns, runCount } of automations) {
        const known = shown.get(id);
        if (!known?.runs) continue;
        const now = new Map(recentRuns.map((run) => [run.id, run]));
        const ids = new Set(known.runs.map((run) => run.id));
        known.runs = [
          ...recentRuns.filter((run) => !ids.has(run.id)),
          ...known.runs.map((run) => now.get(run.id) ?? run),
        ];
        known.total = Math.max(runCount, known.runs.length);
      }
    },
  };
}
