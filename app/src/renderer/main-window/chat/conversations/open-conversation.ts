// Opens conversations, for the whole window. If two openings overlap, the later one wins.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import { $ } from '../../../shared/element.ts';
import { ownerWaits } from '../../../shared/owner-waits.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { showChat } from '../../ground/layout/index.ts';
import {
  conversationKey,
  isBegun,
  isOpen,
  moveTo,
  place,
  seekNewest,
  stillHere,
  whenOpened,
} from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { begunWith, drafts, nextNew } from '../composer/index.ts';
import { restoreActiveRun } from '../run/index.ts';
import { renderChatFailure, renderChatLoading, renderStart, transcript } from '../transcript/index.ts';
import { askForConversations, readConversations, type ConversationList } from './conversation-list.ts';
import { hideConversationPanel, isConversationPanelShown } from './conversation-panel.ts';

/**
 * Opens an agent with the given conversation, else with the new one that the owner has begun, else with the newest.
 * Resolves once the conversation or a failure is shown. Never throws.
 */
export function selectAgent(agentId: string, conversationId = ''): Promise<void> {
  showChat();
  const isListFresh = agentId === place.agentId && isConversationPanelShown();
  hideConversationPanel();
  return load(agentId, conversationId, isListFresh);
}

/**
 * Like `selectAgent`, but for a choice that the owner didn't make: a screen or panel over the chat stays open, and so
 * does the list of the agent's conversations. `listed` is this list, if it was just asked for.
 */
export function loadIntoChat(agentId: string, conversationId = '', listed?: ConversationList): Promise<void> {
  if (agentId !== place.agentId) hideConversationPanel();
  return load(agentId, conversationId, false, listed);
}

async function load(
  agentId: string,
  conversationId: string,
  isListFresh: boolean,
  asked?: ConversationList,
): Promise<void> {
  // a conversation begun by the last message is the newest, even if no list contains this conversation yet
  const conversation = conversationId || (drafts.hasUnsentNewConversation(agentId) ? '' : begunWith(agentId));
  if (isBegun(conversation)) {
    moveTo(agentId, conversation);
    return paintStart();
  }
  // asked first, so that the answer arrives while the agent is being drawn
  const listed = isListFresh && conversationId ? undefined : (asked ?? askForConversations(agentId));
  moveTo(agentId, conversation);
  renderChatLoading();
  if (listed && !conversationId && !drafts.hasBegunNew()) return openNewest(listed);
  // read the list for its unread marks; the messages don't wait for it, and the panel reads it again when it opens
  if (listed) readConversations(listed).catch(() => {});
  if (!conversationId) return paintStart();
  return readAndPaint();
}

/** Opens any conversation of the open agent, listed or not. */
export function openConversation(conversationId: string): Promise<void> {
  return selectAgent(place.agentId, conversationId);
}

/** Opens a conversation at the message written at `writtenAt`. */
export async function openAtMessage(agentId: string, conversationId: string, writtenAt: string) {
  const hasWaited = ownerWaits();
  const opened = selectAgent(agentId, conversationId);
  const here = stillHere('conversation');
  await opened;
  if (here()) await transcript().leadTo(writtenAt, hasWaited);
}

/** Shows a conversation, for other parts of the window. Without `conversationId`, the agent's open one stays. */
export async function goToConversation(agentId: string, conversationId = ''): Promise<void> {
  showChat();
  $('input').focus();
  const agent = agentId || place.agentId;
  if (agent && !isOpen(agent, conversationId || place.conversationId))
    await selectAgent(agent, conversationId);
  else hideConversationPanel();
}

/**
 * Like `goToConversation`, after another part of the window has sent a message there: if the conversation is open,
 * it is read again and its run is followed. Draft and scroll position stay.
 */
export async function catchUpWith(agentId: string, conversationId: string): Promise<void> {
  const own = qv2OfOpenBusiness();
  const wasOpen = conversationId !== '' && isOpen(agentId, conversationId);
  await goToConversation(agentId, conversationId);
  if (wasOpen) await readAgain(own, agentId, conversationId);
}

async function readAgain(own: BusinessCalls, agentId: string, conversationId: string): Promise<void> {
  const here = stillHere('conversation');
  const shown = transcript().messages();
  const written = transcript().ownMessages().length;
  const answer = await own.listMessages(agentId, conversationId).catch(() => undefined);
  // if the owner has sent a message meanwhile, this list would remove it; a newer list comes when the message's run
  // ends
  if (!answer || !here() || transcript().ownMessages().length > written) return;
  // a run has ended meanwhile, whose reply this list may lack
  if (transcript().messages() !== shown) return readAgain(own, agentId, conversationId);
  transcript().paint(answer.messages ?? []);
  const runId = answer.active_run?.id;
  if (runId && String(runId) !== state.run.runId) restoreActiveRun(answer.active_run);
}

/** Opens the conversation again if its run is live: a new sign-in silently ends the connection to every run. */
export function pickUpRun() {
  const { busy, runPhase } = state.run;
  if (place.conversationId && (busy || runPhase === 'lost'))
    void loadIntoChat(place.agentId, place.conversationId);
}

/** Shows an empty new conversation. The platform creates it only with the first message. */
export function newConversation() {
  if (!place.agentId) return; // the shortcut also works while there are no agents
  showChat();
  moveTo(place.agentId, nextNew(place.agentId));
  paintStart();
  $('input').focus();
}

/**
 * Shows an empty new conversation in place of one that was just archived. What the owner has typed there since opening
 * it moves along, and a panel over the chat stays open.
 */
export function leaveArchived(takesFocus: boolean) {
  drafts.moveWithTypedText(() => moveTo(place.agentId, nextNew(place.agentId)));
  paintStart();
  if (takesFocus) $('input').focus();
}

async function openNewest(answer: ConversationList) {
  const began = performance.now();
  const visit = stillHere('conversation');
  // if the owner sends a message while the list is being read, `send-text.ts` decides which conversation opens
  const here = () => visit() && !conversationKey();
  try {
    const listed = readConversations(answer);
    seekNewest(
      place.agentId,
      listed.then(([newest]) => newest?.id ?? ''),
    );
    const [newest] = await listed;
    if (!here()) return;
    if (!newest || drafts.hasBegunNew()) return paintStart();
    drafts.moveWithTypedText(() => moveTo(place.agentId, newest.id));
    renderChatLoading(performance.now() - began);
  } catch (failure) {
    if (here()) paintFailure(failure);
    return;
  }
  await readAndPaint(openNewestInstead);
}

/** Opens the newest conversation in place of one that was the newest, but may have been deleted since it was listed. */
async function openNewestInstead() {
  const here = stillHere('conversation');
  renderChatLoading();
  const [newest] = await readConversations().catch(() => []);
  if (here()) await drafts.moveWithTypedText(() => selectAgent(place.agentId, newest?.id));
}

async function readAndPaint(tryAgain?: () => Promise<void>) {
  const here = stillHere('conversation');
  try {
    const answer = await qv2OfOpenBusiness().listMessages(place.agentId, place.conversationId);
    if (here()) whenOpened.run(answer);
  } catch (failure) {
    if (here()) paintFailure(failure, tryAgain);
  }
}

function paintStart() {
  renderStart();
  whenOpened.run(null);
}

function paintFailure(failure: unknown, tryAgain = () => selectAgent(place.agentId, place.conversationId)) {
  renderChatFailure(failure, tryAgain);
  whenOpened.run(null);
}
