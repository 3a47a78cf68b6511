// Reads approvals and sends the owner's decisions on them, for every place of the page that shows approvals.
import { listeners } from '../../shared/listeners.ts';
import { schedOps } from '../live-model/polling.ts';
import { fieldsOf, listIn, type Fields } from '../live-model/records.ts';
import { failureBehind } from '../page/platform-access.ts';
import { Live } from '../page/routes.ts';
import { str } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';

export interface Approval {
  id: string;
  agentId: string;
  /** The platform's description of the request; may be empty. */
  words: string;
  /** The conversation in which the agent asked for approval; empty if there is none. */
  convId: string;
  /** True if the approval needs more than yes or no, so that it has to be decided on the platform's site. */
  elsewhere: boolean;
}

const ELSEWHERE = [
  'system.exact_contract_batch',
  'zevovozo.entity_records.delete',
  'zevovozo.entity_records.mutate',
  'zevovozo.entity_policy.set',
  'zevovozo.action_plan.run',
];

/** Approvals decided on this page. A read that began earlier may still contain them. */
const decided = new Set<string>();
const deciding = new Set<string>();

/** Tells that the owner's decision on an approval is being sent, and then that the platform has taken or refused it. */
export const approvalsChanged = listeners<string>();

export const isDeciding = ({ id }: Approval) => deciding.has(id);
export const stillPending = ({ id }: Approval) => !decided.has(id);

export const readApprovals = (answer: unknown): Approval[] =>
  listIn(answer, 'approvals')
    .map(readApproval)
    .filter(({ id }) => id && !decided.has(id));

function readApproval(row: Fields): Approval {
  const tool = str(fieldsOf(row.action).tool) || str(row.tool);
  return {
    id: str(row.id) || str(row.approval_id),
    agentId: str(row.agent_id),
    words: str(row._human),
    convId: str(fieldsOf(fieldsOf(row._context).conversation).id),
    elsewhere: ELSEWHERE.includes(tool),
  };
}

export async function decideApproval({ id }: Approval, approve: boolean) {
  if (deciding.has(id) || decided.has(id)) return;
  deciding.add(id);
  approvalsChanged.tell(id);
  try {
    await Live.decide(id, approve);
    decided.add(id);
    schedOps(0);
  } catch (failure) {
    const words = failureBehind(failure, (detail) => t('c_apFail', { detail }));
    if (words) toast(words);
  }
  deciding.delete(id);
  approvalsChanged.tell(id);
}
