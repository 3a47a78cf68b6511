// Remembers which events of a run earlier followers have delivered. When a run is followed again from its first event,
// a pause that is over must not end the new follower, and no desktop notification may be shown a second time.

const DELIVERED_MAX = 64;
const MOST_IDS = 5000;
const KEPT_IDS = 2500;

export type ReplayMarks = ReturnType<typeof makeReplayMarks>;

export function makeReplayMarks() {
  /** Maps runs to the ids of their delivered events. The least recently updated run comes first. */
  const delivered = new Map<string, ReadonlySet<string>>();
  return {
    /** The ids of the run's delivered events. Later calls of `remember` don't change this set. */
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

/** The same ids, or only the newest if there are too many. */
export function bounded(ids: Set<string>): Set<string> {
  return ids.size > MOST_IDS ? new Set([...ids].slice(-KEPT_IDS)) : ids;
}
