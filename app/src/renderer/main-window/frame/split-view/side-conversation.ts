// One visit to a conversation in the split pane: reads it, follows its runs, and sends messages, until `end`.
import { cut } from '../../../../shared/cut.ts';
import type { ConversationMessages } from '../../../../shared/records/chat.ts';
import { KEEP_EV, type Followed, type RunEvent, type RunSettled } from '../../../../shared/run-events.ts';
import { failedNote } from '../../../controls/load-notes.ts';
import { el, type Words } from '../../../shared/element.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { failedBecause, friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { drawMessagesBeingSent, sendInto } from '../../chat/composer/index.ts';
import { listedConversation } from '../../chat/conversations/index.ts';
import { eventKey, makeReplyStream, outcomeOf, quietStepLabel } from '../../chat/run/index.ts';
import { failureLine, type Transcript } from '../../chat/transcript/index.ts';
import { conversationWaitsHere } from '../../ground/notices/index.ts';

export type SideConversation = ReturnType<typeof visitSideConversation>;

interface SideSurroundings {
  transcript: Transcript;
  /** Gets the text of the activity line, and is also called whenever the busy state changes. */
  onActivity(words: Words, working: boolean): void;
  retry(): unknown;
}

const longestActivity = 140;
const NEEDS_OWNER = ['approval_requested', 'user_input_requested'];

export function visitSideConversation(
  { agentId, conversationId }: Omit<Followed, 'runId'>,
  { transcript, onActivity, retry }: SideSurroundings,
) {
  const ours = qv2OfOpenBusiness();
  const replies = makeReplyStream(transcript);
  const seen = new Set<string>();
  /** The rows that report a message that wasn't sent, removed when the next message is sent. */
  const unsent: HTMLElement[] = [];
  let ended = false;
  let busy = false;
  let words: Words = '';
  /** While this is false, events are ignored: before the run is followed, they may begin in the middle of a reply. */
  let listening = false;

  function say(nextWords: Words, nextBusy = busy) {
    if (nextWords === words && nextBusy === busy) return;
    [words, busy] = [nextWords, nextBusy];
    onActivity(words, busy && words !== contactLost);
  }

  async function read() {
    say(() => t('working'));
    try {
      const { messages = [], active_run, sentFromHere } = await ours.listMessages(agentId, conversationId);
      if (ended) return;
      transcript.open(messages);
      if (!messages.length) transcript.showInstead(el('p', 'empty', () => t('split_empty')));
      if (!busy) say('');
      if (drawMessagesBeingSent(agentId, conversationId, transcript, sentFromHere)) {
        listening = true;
        say(thinking, true);
      }
      await follow(active_run);
      if (!busy && listedConversation(conversationId)?.live_state === 'waiting') say(needsYou);
      hearCards();
    } catch (failure) {
      if (ended) return;
      if (!busy) say('');
      transcript.showInstead(failedNote(failure, retry));
    }
  }

  async function follow(activeRun: ConversationMessages['active_run']) {
    if (activeRun?.id) {
      say(() => t('run_active_restored'), true);
      await ours
        .followRun(agentId, conversationId, String(activeRun.id), 'split')
        .catch(() => ended || say(contactLost));
    }
    listening = true;
  }

  /** Sends a message. Never throws. Returns whether the platform has accepted the message. */
  async function send(message: string, id?: string): Promise<boolean> {
    for (const row of unsent.splice(0)) row.remove();
    say(thinking, true);
    listening = true;
    const { ok } = await sendInto({ agentId, conversationId }, message, {
      id,
      calls: ours,
      failed: showUnsent,
    });
    return ok;
  }

  function showUnsent(bubble: HTMLElement | undefined, failure: unknown) {
    if (ended) return;
    const reason = failureLine(() => failedBecause(`${t('send_error')}:`, failure));
    transcript.add(reason);
    unsent.push(reason);
    if (bubble) unsent.push(bubble);
    bubble?.classList.add('unsent');
    say('', false);
  }

  function hearEvent(event: RunEvent) {
    const key = eventKey(event);
    if (!listening || seen.has(key)) return;
    seen.add(key);
    const { event_type: type } = event;
    if (type === 'assistant_stream_delta') replies.addPiece(event);
    else if (type === 'assistant_stream_start' || type === 'assistant_stream_end') replies.finish();
    say(conversationWaitsHere(conversationId) ? cardWaits : wordsFor(event) || words, true);
  }

  /** Call this when a request to allow something on this computer may have come or may have been answered. */
  function hearCards() {
    if (conversationWaitsHere(conversationId)) say(cardWaits);
    else if (words === cardWaits) say(busy ? () => t('working') : '');
  }

  /** Checks whether the agent still waits for the owner, who may have answered in another view or on another device. */
  async function lookAgain() {
    if (busy || words !== needsYou) return;
    const { conversations = [] } = await ours.listConversations(agentId);
    const now = conversations.find(({ id }) => id === conversationId)?.live_state;
    if (now === undefined || now === 'waiting') return;
    const { messages = [], active_run } = await ours.listMessages(agentId, conversationId);
    if (ended || busy || words !== needsYou) return;
    transcript.paint(messages);
    say('');
    await follow(active_run);
  }

  function settle(settled: RunSettled) {
    const { kind, error, messages, active_run } = settled;
    const streamed = replies.takeAll();
    // the run may still be going on, so the pane stays busy
    if (kind === 'lost') return say(contactLost);
    if (error) {
      transcript.add(failureLine(() => `${t('transcript_not_refreshed')} ${friendlyError(error)}`));
    } else if (messages) {
      transcript.paint(messages);
      transcript.keepStreamedReplies(streamed, messages);
    }
    const outcome = outcomeOf(settled);
    say(kind === 'paused' ? needsYou : outcome ? () => t(outcome) : '', false);
    void follow(active_run);
  }

  return {
    read,
    send,
    hearEvent,
    settle,
    hearCards,
    /** If the pane says that the agent waits for the owner, checks whether it still does. Ignores a failed check. */
    hearBeat: () => void lookAgain().catch(() => {}),
    /** Shows a text until the next text replaces it. */
    say: (aside: Words) => say(aside),
    /** Says that a message must wait. After a lost connection the line already says what to do instead. */
    sayBusy: () => words === contactLost || say(() => t('split_busy')),
    isBusy: () => busy,
    end() {
      ended = true;
      replies.finish(); // a late frame would otherwise paint into the next conversation
    },
  };
}

const thinking = () => t('thinking');
const needsYou = () => t('split_needs_you');
/** Like `needsYou`, for a request on this computer. Another function, so that `hearCards` can tell the two apart. */
const cardWaits = () => needsYou();
const contactLost = () => t('run_lost');
const writing = () => t('run_writing');

/** The activity line's text for an event; empty if the event doesn't change it. */
function wordsFor(event: RunEvent): Words {
  const { event_type: type, metadata } = event;
  if (type === 'assistant_stream_delta') return writing;
  if (NEEDS_OWNER.includes(type)) return needsYou;
  return KEEP_EV.has(type) ? cut(quietStepLabel(metadata, event), longestActivity) : '';
}
