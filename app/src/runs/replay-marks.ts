// Which events of a run were delivered by followers that have ended. A run can be followed again from its first event;
// the marks keep an old pause from ending that follow and old notices from coming twice.

const DELIVERED_MAX = 64;
const MOST_IDS = 5000;
const KEPT_IDS = 2500;

export type ReplayMarks = ReturnType<typeof makeReplayMarks>;

export function makeReplayMarks() {
  /** The least recently updated run comes first. */
  const delivered = new Map<string, ReadonlySet<string>>();
  return {
    /** As they stand now: what is remembered later doesn't change the answer. */
    of: (runId: string): ReadonlySet<string> => delivered.get(runId) ?? new Set(),

    remember(runId: string, ids: ReadonlySet<string>) {
      if (!runId || !ids.size) return;
      const all = bounded(new Set([...(delivered.get(runId) ?? []), ...ids]));
      delivered.delete(runId);
      delivered.set(runId, all);
      for (const oldest of [...delivered.keys()].slice(0, -DELIVERED_MAX)) delivered.delete(oldest);
    },
  };
}

/** The same ids, or only the newest once they have become too many. */
export function bounded(ids: Set<string>): Set<string> {
  return ids.size > MOST_IDS ? new Set([...ids].slice(-KEPT_IDS)) : ids;
}
