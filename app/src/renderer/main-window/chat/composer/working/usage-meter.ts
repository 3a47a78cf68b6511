// Shows the messages and credits that the open conversation has used, and continues the conversation in a new one,
// which begins with a summary.
import { newest } from '../../../../../shared/late-answers.ts';
import type { ConversationUsage } from '../../../../../shared/records/chat.ts';
import { qv2 } from '../../../../shared/qv2.ts';
import { isUnderWay, once } from '../../../../shared/under-way.ts';
import { qv2OfOpenBusiness } from '../../../ground/businesses/index.ts';
import { friendlyError } from '../../../../words/failure-sentences.ts';
import { t } from '../../../../words/lookup.ts';
import { isOpen, stateOfVisit, onPlace, place } from '../../../ground/place/index.ts';
import { state } from '../../../ground/window-state.ts';
import { sayAside, setActivity } from '../../run/index.ts';
import { drafts } from '../drafts.ts';

/** Milliseconds after the end of a turn until the platform has counted the usage of this turn. */
const countedAfter = 1500;

const visit = stateOfVisit('conversation', () => ({
  usage: undefined as ConversationUsage | undefined,
  begin: newest(),
}));

let loadIntoChat: (agentId: string, conversationId: string) => Promise<void>;
let afterTurn: ReturnType<typeof setTimeout> | undefined;

export function startUsageMeter(load: typeof loadIntoChat) {
  loadIntoChat = load;
  onPlace('entered', () => {
    clearTimeout(afterTurn);
    // waits for a microtask, because entering the conversation first clears the line under it
    queueMicrotask(() => isUnderWay(continuing()) && setActivity(() => t('composer_meter_continuing')));
    void refreshUsage();
  });
  qv2.onRunSettled(({ agentId, conversationId }) => {
    if (!isOpen(agentId, conversationId)) return;
    clearTimeout(afterTurn);
    afterTurn = setTimeout(() => state.run.busy || refreshUsage(), countedAfter);
  });
}

/** The usage of the open conversation; undefined if there are no messages or the usage couldn't be read. */
export function shownUsage() {
  const { usage } = visit();
  return usage?.messages ? usage : undefined;
}

export async function refreshUsage() {
  if (!place.conversationId) return;
  const own = visit();
  const isWanted = own.begin();
  const usage = await qv2OfOpenBusiness()
    .composerUsage(place.agentId, place.conversationId)
    .catch(() => undefined);
  if (isWanted()) own.usage = usage;
}

/** Identifies the work of `continueInNew`, so that it still shows as running after the conversation is reopened. */
const continuing = () => `continue ${place.agentId} ${place.conversationId}`;

/**
 * Begins a new conversation with a summary of the open one, which can take a minute. The new conversation opens only if
 * the old one is still open by then; else it just appears in the list.
 */
export async function continueInNew() {
  if (place.conversationId && !state.run.busy) await once(continuing(), beginNew);
}

async function beginNew() {
  const { agentId, conversationId } = place;
  // also true if the owner has left the conversation and come back
  const stillWanted = () => isOpen(agentId, conversationId) && !state.run.busy;
  setActivity(() => t('composer_meter_continuing'));
  try {
    const { conversation_id } = await qv2OfOpenBusiness().composerContinueNew(agentId, conversationId);
    if (!conversation_id) throw new Error('continue-new -> no conversation');
    if (!stillWanted()) return;
    await drafts.moveWithTypedText(() => loadIntoChat(agentId, conversation_id));
    if (isOpen(agentId, conversation_id)) sayAside(() => t('composer_meter_continued'));
  } catch (failure) {
    if (stillWanted()) setActivity(() => friendlyError(failure));
  }
}
