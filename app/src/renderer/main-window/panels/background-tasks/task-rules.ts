// What a task's record means to the owner.
import type { AgentTask } from '../../../../shared/records/panel.ts';

const BOOKKEEPING =
  /^(Agent heartbeat|Continue after approval|Monitor build job|Sub-agent:|Review sub-agent result)/i;

/** A task that the platform made for itself. */
export const isBookkeeping = ({ title }: AgentTask) => BOOKKEEPING.test(title?.trim() ?? '');

/** Without the ids that the platform writes into it. */
export const taskTitle = ({ title }: AgentTask) =>
  (title ?? '').replace(/\s*\b[\da-f]{24,}\b/gi, '').slice(0, 220);

export const hasFailed = ({ status, dead_lettered }: AgentTask) =>
  status === 'failed' || dead_lettered === true;

export const isDone = ({ status = '' }: AgentTask) =>
  ['completed', 'complete', 'done', 'succeeded'].includes(status);

/** How the task is brought back, if it can be. What is expected lets the platform refuse one that has changed. */
export function reactivationOf(task: AgentTask, failed: boolean) {
  const offer = task.owner_repair_action;
  if (offer && typeof offer === 'object') {
    const body = {
      renew_repair_allowance: true,
      expected_last_run_id: String(offer.expected_last_run_id ?? ''),
      expected_submission_id: String(offer.expected_submission_id ?? ''),
    };
    return { label: 'reactivate_repair', body } as const;
  }
  if (task.status === 'paused' && task.last_status === 'review_incomplete') {
    const body = { renew_review_allowance: true, expected_last_run_id: String(task.last_run_id ?? '') };
    return { label: 'reactivate_review', body } as const;
  }
  return failed ? ({ label: 'reactivate', body: undefined } as const) : null;
}

/** So many agents are asked for their runs at each turn. */
const MOST_ASKED = 60;
/** The roster says who has work. It may be half a minute old, so a few of the others are asked too. */
const MOST_IDLE_ASKED = 10;

/** Of a large team those who are at work each time, the others by turns. */
export function askedNow(team: { id: string; isBusy: boolean }[], turn: number): string[] {
  const busy = team.filter(({ isBusy }) => isBusy).slice(0, MOST_ASKED);
  const others = team.filter(({ isBusy }) => !isBusy);
  const room = Math.min(others.length, MOST_IDLE_ASKED, MOST_ASKED - busy.length);
  const from = others.length ? (turn * room) % others.length : 0;
  return [...busy, ...[...others, ...others].slice(from, from + room)].map(({ id }) => id);
}
