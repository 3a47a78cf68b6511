// The approval cards that wait for the owner on this computer, for all conversations.
import type { LocalWaiting } from '../../../../shared/records/approval.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t, tf } from '../../../words/lookup.ts';
import { whenSignedIn } from '../sign-in/index.ts';

const changed = listeners();
let known: LocalWaiting = { count: 0, head: null, askers: [] };

export const localWaiting = (): Readonly<LocalWaiting> => known;

/** Adds a listener, called only if the waiting cards have changed. Returns a function that stops listening. */
export const onLocalWaiting = changed.add;

export const agentWaitsHere = (agentId: string) => known.askers.some(({ agent_id }) => agent_id === agentId);

export const conversationWaitsHere = (id: string) =>
  known.askers.some(({ conversation_id }) => conversation_id === id);

/** The title for the waiting cards, with the agent of the first card. */
export function localWaitingTitle(): string {
  const agent = known.head?.agent_name;
  return agent ? tf('approval_waiting_title', { agent: inOwnDirection(agent) }) : t('input_request_title');
}

export function startLocalWaiting() {
  qv2.onLocalApprovals(take);
  whenSignedIn(readCards, { afterMainView: false });
}

/** Reads the cards that were already waiting when this page was loaded. */
async function readCards() {
  const { item, waiting } = await qv2.approvalState();
  if (!item) return take({ count: 0, head: null, askers: [] });
  const { agent_name, kind, agent_id, conversation_id } = item;
  const askers = known.askers.length ? known.askers : [{ agent_id, conversation_id }];
  take({ count: waiting + 1, head: { agent_name, kind }, askers });
}

function take(next: LocalWaiting) {
  if (JSON.stringify(next) === JSON.stringify(known)) return;
  known = next;
  changed.tell();
}
