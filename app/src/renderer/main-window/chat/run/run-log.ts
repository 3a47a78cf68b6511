// What the runs of the open conversation did and made. Steps, cards, chips and the gallery all paint from these two
// answers, so each is asked once per opening and once per settle, by whoever needs it first.
import type { ActivityLogRun } from '../../../../shared/records/chat.ts';
import type { ArtifactList } from '../../../../shared/records/media.ts';
import { qv2Here } from '../../ground/businesses/index.ts';
import { keptFor, place, stillHere, whenSettled } from '../../ground/place/index.ts';

/** `id` is the run's own, whichever field the platform named it in. */
export type LoggedRun = ActivityLogRun & { id: string };

const loggedRuns = sharedAnswer(async (agentId, conversationId): Promise<LoggedRun[]> => {
  const { runs } = await qv2Here().activityLog(agentId, conversationId);
  return (Array.isArray(runs) ? runs : [])
    .map((run) => ({ ...run, id: String(run.run_id || run.id || '') }))
    .filter(({ id }) => id);
});
const artifacts = sharedAnswer((agentId, conversationId) => qv2Here().listArtifacts(agentId, conversationId));

export function startRunLog() {
  whenSettled.fill('runLog', forgetRunLog);
}

/**
 * The newest 40 runs in the platform's order. Null when there is nothing to paint: the conversation is new, the log
 * could not be read, or the owner has moved on. Never fails, and never answers what a settle has overtaken.
 */
export function readLoggedRuns(): Promise<LoggedRun[] | null> {
  return loggedRuns.read();
}

/** Null in the same cases as the runs. */
export function readArtifacts(): Promise<ArtifactList | null> {
  return artifacts.read();
}

/** The next readers ask the platform again. */
export function forgetRunLog() {
  loggedRuns.forget();
  artifacts.forget();
}

function sharedAnswer<Answer>(ask: (agentId: string, conversationId: string) => Promise<Answer>) {
  const visit = keptFor('conversation', (): { asked?: Promise<Answer | null> } => ({}));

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
