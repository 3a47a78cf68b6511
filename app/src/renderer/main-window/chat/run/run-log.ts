// What the runs of the open conversation did and made. Several features use these two lists, so each list is requested
// only once when the conversation is opened and once after each run.
import type { ActivityLogRun } from '../../../../shared/records/chat.ts';
import type { ArtifactList } from '../../../../shared/records/media.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { stateOfVisit, place, stillHere, whenSettled } from '../../ground/place/index.ts';

/** A run of the activity log. `id` is the run's id, whichever field the platform sent it in. */
export type LoggedRun = ActivityLogRun & { id: string };

const loggedRuns = sharedAnswer(async (agentId, conversationId): Promise<LoggedRun[]> => {
  const { runs } = await qv2OfOpenBusiness().activityLog(agentId, conversationId);
  return (Array.isArray(runs) ? runs : [])
    .map((run) => ({ ...run, id: String(run.run_id || run.id || '') }))
    .filter(({ id }) => id);
});
const artifacts = sharedAnswer((agentId, conversationId) =>
  qv2OfOpenBusiness().listArtifacts(agentId, conversationId),
);

export function startRunLog() {
  whenSettled.fill('runLog', forgetRunLog);
}

/**
 * The newest 40 runs. If a run settles during the read, the log is read again. Never throws. Null if there is nothing
 * to show: the conversation is new or no longer open, or reading failed.
 */
export function readLoggedRuns(): Promise<LoggedRun[] | null> {
  return loggedRuns.read();
}

/** What the runs have made. Null in the same cases as `readLoggedRuns`. */
export function readArtifacts(): Promise<ArtifactList | null> {
  return artifacts.read();
}

/** Makes the next read of log or artifacts ask the platform again. */
export function forgetRunLog() {
  loggedRuns.forget();
  artifacts.forget();
}

function sharedAnswer<Answer>(ask: (agentId: string, conversationId: string) => Promise<Answer>) {
  const visit = stateOfVisit('conversation', (): { asked?: Promise<Answer | null> } => ({}));

  async function read(): Promise<Answer | null> {
    if (!place.conversationId) return null;
    const here = stillHere('conversation');
    const asked = (visit().asked ??= ask(place.agentId, place.conversationId).catch(() => null));
    const answer = await asked;
    if (!here()) return null;
    return visit().asked === asked ? answer : read();
  }

  return { read, forget: () => void (visit().asked = undefined) };
}
