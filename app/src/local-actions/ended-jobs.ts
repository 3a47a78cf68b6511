const MOST_ENDED = 20;

/** Removes all ended jobs but the latest from a list of jobs that continue after their action. */
export function forgetOldJobs(jobs: Map<string, { end?: { at: number } }>) {
  const ended = [...jobs].flatMap(([id, { end }]) => (end ? [{ id, at: end.at }] : []));
  for (const { id } of ended.sort((a, b) => a.at - b.at).slice(0, -MOST_ENDED)) jobs.delete(id);
}
