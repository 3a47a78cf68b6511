// Polls the jobs that the agent has started until they end.
import { asText } from '../../host/index.ts';
import { jobEvent, type ChildJob } from '../model/child-job.ts';
import type { WorkCard } from '../model/work-cards.ts';
import { t } from '../words.ts';
import type { Core } from './core.ts';
import { isRefused } from './runs.ts';

const READ_MS = 1800;
const LONGEST_PAUSE_MS = 30_000;
/** After this many failures in a row, the card says that its job doesn't answer. */
const TOLD_FAILURES = 3;

export function childJobs(core: Core) {
  const polled = new Set<string>();

  /** Starts a poll for every card whose job needs one. */
  function follow() {
    for (const card of core.state.cards) {
      const { kind, childJobId, terminal, isUnwatched } = card;
      if (kind !== 'workflow' || !childJobId || terminal || isUnwatched || polled.has(childJobId)) continue;
      polled.add(childJobId);
      void poll(card).finally(() => polled.delete(childJobId));
    }
  }

  async function poll(card: WorkCard) {
    for (let failures = 0; ;) {
      try {
        const job = await core.whileOpen(core.room.routes.job(card.childJobId));
        if (!job.isFound) throw new Error('The job was not found');
        failures = 0;
        core.takeEvents([toldJob(job, card)]);
        if (core.state.cards.some(({ id, pollError }) => id === card.id && pollError))
          core.changeCard(card.id, { pollError: '' });
        core.changed();
        if (job.terminal) return;
      } catch (failure) {
        const unavailable = t('cr_wr_gen_unavailable');
        if (isRefused(failure)) {
          core.changeCard(card.id, { status: 'attention', detail: unavailable, isUnwatched: true });
          return;
        }
        if (++failures >= TOLD_FAILURES) core.changeCard(card.id, { pollError: unavailable });
      }
      await core.pause(Math.min(LONGEST_PAUSE_MS, READ_MS * 2 ** Math.max(0, failures - 1)));
    }
  }

  return { follow };
}

/** Turns a job's state into an event for its card. */
export const toldJob = (job: ChildJob, card?: WorkCard) =>
  jobEvent(job, {
    title: card?.title || asText(job.fields.title) || t('cr_wr_gen_title'),
    detail: lineOf(job),
    runId: card?.runId,
    conversationId: card?.conversationId,
    capabilityId: card?.capabilityId,
  });

/** The text for a job that has no text of its own. */
function lineOf({ status, phase, terminal }: ChildJob) {
  if (status === 'completed_with_errors') return t('cr_wr_gen_issues');
  if (status === 'failed') return t('cr_wr_gen_failed');
  return terminal ? '' : phase || t('w:agentProgress.status.running');
}
