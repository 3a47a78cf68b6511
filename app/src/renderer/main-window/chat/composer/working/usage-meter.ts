// What the open conversation has used so far, and the way on into a new one that begins with its summary.
import type { ConversationUsage } from '../../../../../shared/records/chat.ts';
import { qv2 } from '../../../../shared/qv2.ts';
import { isUnderWay, once } from '../../../../shared/under-way.ts';
import { qv2Here } from '../../../ground/businesses/index.ts';
import { friendlyError } from '../../../../words/failure-sentences.ts';
import { t } from '../../../../words/lookup.ts';
import { isOpen, keptFor, onPlace, place } from '../../../ground/place/index.ts';
import { state } from '../../../ground/window-state.ts';
import { sayAside, setActivity } from '../../run/index.ts';

/** The platform counts a turn a moment after its end. */
const countedAfter = 1500;

const visit = keptFor('conversation', () => ({
  usage: undefined as ConversationUsage | undefined,
  readings: 0,
}));

let openConversation: (conversationId: string) => Promise<void>;
let afterTurn: ReturnType<typeof setTimeout> | undefined;

export function startUsageMeter(open: typeof openConversation) {
  openConversation = open;
  onPlace('entered', () => {
    clearTimeout(afterTurn);
    // after the line was emptied for this conversation
    queueMicrotask(() => isUnderWay(continuing()) && setActivity(() => t('composer_meter_continuing')));
    void refreshUsage();
  });
  qv2.onRunSettled(({ agentId, conversationId }) => {
    if (!isOpen(agentId, conversationId)) return;
    clearTimeout(afterTurn);
    afterTurn = setTimeout(() => state.run.busy || refreshUsage(), countedAfter);
  });
}

/** Nothing for a conversation without messages, and after a failed reading. */
export function shownUsage() {
  const { usage } = visit();
  return usage?.messages ? usage : undefined;
}

export async function refreshUsage() {
  if (!place.conversationId) return;
  const own = visit();
  const reading = ++own.readings;
  const usage = await qv2Here()
    .composerUsage(place.agentId, place.conversationId)
    .catch(() => undefined);
  if (reading === own.readings) own.usage = usage;
}

/** By this it is known again, also after a look at another conversation. */
const continuing = () => `continue ${place.agentId} ${place.conversationId}`;

/** The summary can take a minute. Who has gone on to something else by then finds the new conversation in the list. */
export async function continueInNew() {
  if (place.conversationId && !state.run.busy) await once(continuing(), beginNew);
}

async function beginNew() {
  const { agentId, conversationId } = place;
  // also for who has come back: the line says that it is under way
  const stillWanted = () => isOpen(agentId, conversationId) && !state.run.busy;
  setActivity(() => t('composer_meter_continuing'));
  try {
    const { conversation_id } = await qv2Here().composerContinueNew(agentId, conversationId);
    if (!conversation_id) throw new Error('continue-new -> no conversation');
    if (!stillWanted()) return;
    await openConversation(conversation_id);
    if (isOpen(agentId, conversation_id)) sayAside(() => t('composer_meter_continued'));
  } catch (failure) {
    if (stillWanted()) setActivity(() => friendlyError(failure));
  }
}
