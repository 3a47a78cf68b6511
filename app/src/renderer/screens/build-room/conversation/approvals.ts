// Sends the owner's decisions on the agent's requests, each only once.
import { errorText } from '../../host/index.ts';
import type { WorkCard } from '../model/work-cards.ts';
import { t } from '../words.ts';
import type { Core } from './core.ts';
import type { RunFollower } from './runs.ts';

export type Decision = 'approve' | 'reject';

export function approvals(core: Core, runs: RunFollower) {
  const underWay = new Map<string, Decision>();

  async function decide({ id, approvalId, runId, lastEventId }: WorkCard, decision: Decision) {
    if (!approvalId || underWay.has(approvalId)) return;
    underWay.set(approvalId, decision);
    core.changeCard(id, { decisionError: '' });
    try {
      const answer = await core.whileOpen(core.room.routes.decide(approvalId, decision));
      const status = answer.status || (decision === 'approve' ? 'approved' : 'rejected');
      core.changeCard(id, { status, isDecided: true });
      const next = answer.runId || runId;
      if (decision === 'approve' && next) runs.goOn(next, next === runId ? lastEventId : '');
      await core.read();
    } catch (failure) {
      core.changeCard(id, { decisionError: errorText(failure, t('cr_wr_load_failed')) });
    }
    underWay.delete(approvalId);
    core.changed();
  }

  return { decide, decisionOn: ({ approvalId }: WorkCard) => underWay.get(approvalId) };
}
