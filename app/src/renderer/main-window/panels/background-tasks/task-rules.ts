// Tells which tasks are the platform's own, have failed or can be reactivated, and which agents' runs are read next.
import type { AgentTask } from '../../../../shared/records/panel.ts';

const BOOKKEEPING =
  /^(Agent heartbeat|Continue after approval|Monitor build job|Sub-agent:|Review sub-agent result)/i;

/** Whether the platform made this task for itself. */
export const isBookkeeping = ({ title }: AgentTask) => BOOKKEEPING.test(title?.trim() ?? '');

/** The title without the ids that the platform adds, cut if it is very long. */
export const taskTitle = ({ title }: AgentTask) =>
  (title ?? '').replace(/\s*\b[\da-f]{24,}\b/gi, '').slice(0, 220);

export const hasFailed = ({ status, dead_lettered }: AgentTask) =>
  status === 'failed' || dead_lettered === true;

export const isDone = ({ status = '' }: AgentTask) =>
  ['completed', 'complete', 'done', 'succeeded'].includes(status);

/**
 * How the task can be reactivated, if at all. `body` may name the task's last run as the owner sees it: the platform
 * then refuses if there is a newer one.
 */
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

/** At most this many agents are asked for their runs at a time. */
const MOST_ASKED = 60;
/** At most this many of them are idle. The roster may be half a minute old, so some may have started work. */
const MOST_IDLE_ASKED = 10;

/** The agents whose runs are read this time: those that work, and a few idle ones, different ones each time. */
export function askedNow(team: { id: string; isBusy: boolean }[], turn: number): string[] {
  const busy = inTurn(
    team.filter(({ isBusy }) => isBusy),
    MOST_ASKED,
    turn,
  );
  const others = team.filter(({ isBusy }) => !isBusy);
  return [...busy, ...inTurn(others, Math.min(MOST_IDLE_ASKED, MOST_ASKED - busy.length), turn)].map(
    ({ id }) => id,
  );
}

function inTurn<Item>(items: Item[], most: number, turn: number): Item[] {
  const count = Math.min(items.length, most);
  const from = items.length ? (turn * count) % items.length : 0;
  return [...items, ...items].slice(from, from + count);
}
