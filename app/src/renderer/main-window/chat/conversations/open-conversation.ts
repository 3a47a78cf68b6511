// The one way into a conversation. A later opening always wins over one that still waits for the platform.
import { $ } from '../../../shared/element.ts';
import { qv2Here } from '../../ground/businesses/index.ts';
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
import { readConversations } from './conversation-list.ts';
import { hideConversationPanel, isConversationPanelShown } from './conversation-panel.ts';

/**
 * Opens an agent on the named conversation, else on the new one that the owner has begun, else on its newest. Resolves
 * once that is painted or its failure shown, and never fails.
 */
export function selectAgent(agentId: string, conversationId = ''): Promise<void> {
  showChat();
  return loadIntoChat(agentId, conversationId);
}

/** The same for a choice that the owner didn't make: a screen or panel that covers the chat stays. */
export async function loadIntoChat(agentId: string, conversationId = ''): Promise<void> {
  const isListFresh = agentId === place.agentId && isConversationPanelShown();
  hideConversationPanel();
  // the one that their last message begins is the newest, though no list has it
  const conversation = conversationId || (drafts.isAtNew(agentId) ? '' : begunWith(agentId));
  moveTo(agentId, conversation);
  if (isBegun(conversation)) return paintStart();
  renderChatLoading();
  if (!conversationId && !drafts.hasBegunNew()) return openNewest();
  // for the unread mark; the messages don't wait for it, and the panel reads the list again when it opens
  if (!isListFresh) readConversations().catch(() => {});
  if (!conversationId) return paintStart();
  return readAndPaint();
}

/** Any conversation of the open agent, listed or not. */
export function openConversation(conversationId: string): Promise<void> {
  return selectAgent(place.agentId, conversationId);
}

/** Not at its end but at the message of that time. */
export async function openAtMessage(agentId: string, conversationId: string, writtenAt: string) {
  const opened = selectAgent(agentId, conversationId);
  const here = stillHere('conversation');
  await opened;
  if (here()) await transcript().leadTo(writtenAt);
}

/** The owner's way in from elsewhere: what is open already stays as it is. An empty id names the open one. */
export async function goToConversation(agentId: string, conversationId = ''): Promise<void> {
  showChat();
  $('input').focus();
  const agent = agentId || place.agentId;
  if (agent && !isOpen(agent, conversationId || place.conversationId))
    await selectAgent(agent, conversationId);
  else hideConversationPanel();
}

/**
 * The same when something was written there from elsewhere: what is open already is read again, and its run followed.
 * Draft and place in the text stay.
 */
export async function catchUpWith(agentId: string, conversationId: string): Promise<void> {
  const own = qv2Here();
  const wasOpen = conversationId !== '' && isOpen(agentId, conversationId);
  await goToConversation(agentId, conversationId);
  if (!wasOpen) return;
  const here = stillHere('conversation');
  const answer = await own.listMessages(agentId, conversationId).catch(() => undefined);
  if (!answer || !here()) return; // it stays as it was
  transcript().paint(answer.messages ?? []);
  const runId = answer.active_run?.id;
  if (runId && String(runId) !== state.run.runId) restoreActiveRun(answer.active_run);
}

/** A new sign-in ends every follower without a word, so a run that was going is read and followed anew. */
export function pickUpRun() {
  const { busy, runPhase } = state.run;
  if (place.conversationId && (busy || runPhase === 'lost')) void openConversation(place.conversationId);
}

/** The next message begins a conversation. */
export function newConversation() {
  if (!place.agentId) return; // the shortcut also comes while the agents load, or after they didn't
  showChat();
  moveTo(place.agentId, nextNew(place.agentId));
  paintStart();
  $('input').focus();
}

async function openNewest() {
  const began = performance.now();
  const visit = stillHere('conversation');
  // a message that was sent while the list was read brings its own conversation up
  const here = () => visit() && !conversationKey();
  try {
    const listed = readConversations();
    seekNewest(
      place.agentId,
      listed.then(([newest]) => newest?.id ?? ''),
    );
    const [newest] = await listed;
    if (!here()) return;
    if (!newest || drafts.hasBegunNew()) return paintStart();
    drafts.carryThrough(() => moveTo(place.agentId, newest.id));
    renderChatLoading(performance.now() - began);
  } catch (failure) {
    if (here()) paintFailure(failure);
    return;
  }
  await readAndPaint();
}

async function readAndPaint() {
  const here = stillHere('conversation');
  try {
    const answer = await qv2Here().listMessages(place.agentId, place.conversationId);
    if (here()) whenOpened.run(answer);
  } catch (failure) {
    if (here()) paintFailure(failure);
  }
}

function paintStart() {
  renderStart();
  whenOpened.run(null);
}

function paintFailure(failure: unknown) {
  renderChatFailure(failure, () => selectAgent(place.agentId, place.conversationId));
  whenOpened.run(null);
}
