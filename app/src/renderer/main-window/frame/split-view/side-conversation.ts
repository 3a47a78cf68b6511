// One visit of a conversation in the split pane: reading it, following its runs, sending into it. What comes after the
// visit has ended paints nothing.
import { cut } from '../../../../shared/cut.ts';
import type { ConversationMessages } from '../../../../shared/records/chat.ts';
import { KEEP_EV, type Followed, type RunEvent, type RunSettled } from '../../../../shared/run-events.ts';
import { failedNote } from '../../../controls/load-notes.ts';
import { el, type Words } from '../../../shared/element.ts';
import { qv2Here } from '../../ground/businesses/index.ts';
import { failedBecause, friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { drawOnItsWay, sendInto } from '../../chat/composer/index.ts';
import { listedConversation } from '../../chat/conversations/index.ts';
import { eventKey, makeReplyStream, outcomeOf, quietStepLabel } from '../../chat/run/index.ts';
import { failureLine, type Transcript } from '../../chat/transcript/index.ts';
import { conversationWaitsHere } from '../../ground/notices/index.ts';

export type SideConversation = ReturnType<typeof visitSideConversation>;

export interface SideSurroundings {
  transcript: Transcript;
  /** The words of the activity line; told at every change of the busy state too. */
  onActivity(words: Words, working: boolean): void;
  retry(): unknown;
}

const longestActivity = 140;
const NEEDS_OWNER = ['approval_requested', 'user_input_requested'];

export function visitSideConversation(
  { agentId, conversationId }: Omit<Followed, 'runId'>,
  { transcript, onActivity, retry }: SideSurroundings,
) {
  const ours = qv2Here();
  const replies = makeReplyStream(transcript);
  const seen = new Set<string>();
  /** The rows of a message that wasn't sent; they go when the next one is tried. */
  const unsent: HTMLElement[] = [];
  let ended = false;
  let busy = false;
  let words: Words = '';
  /** Before this visit has a follower of its own, events come from an earlier one and would begin in mid-sentence. */
  let listening = false;

  function say(nextWords: Words, nextBusy = busy) {
    if (nextWords === words && nextBusy === busy) return;
    [words, busy] = [nextWords, nextBusy];
    onActivity(words, busy && words !== contactLost);
  }

  async function read() {
    say(() => t('working'));
    try {
      const { messages = [], active_run, own } = await ours.listMessages(agentId, conversationId);
      if (ended) return;
      transcript.open(messages);
      if (!messages.length) transcript.showInstead(el('p', 'empty', () => t('split_empty')));
      if (!busy) say('');
      if (drawOnItsWay(agentId, conversationId, transcript, own)) {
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

  /** Never fails; answers whether the platform took the message. */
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

  /** A card on this computer may have begun or ceased to wait. */
  function hearCards() {
    if (conversationWaitsHere(conversationId)) say(cardWaits);
    else if (words === cardWaits) say(busy ? () => t('working') : '');
  }

  /** What waited may have been answered elsewhere. Then the conversation has gone on since. */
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
    // nothing is known to be over, so the pane stays busy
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
    /** A look that fails is made again at the next beat. */
    hearBeat: () => void lookAgain().catch(() => {}),
    /** For as long as nothing newer is to be said. */
    say: (aside: Words) => say(aside),
    /** A message has to wait. After a lost contact no reply will come, and the line says what to do instead. */
    sayBusy: () => words === contactLost || say(() => t('split_busy')),
    isBusy: () => busy,
    end() {
      ended = true;
      replies.finish(); // a paint that waits for its frame would land in the next conversation
    },
  };
}

const thinking = () => t('thinking');
const needsYou = () => t('split_needs_you');
/** The same of a card on this computer, which ends without the platform's word. */
const cardWaits = () => needsYou();
const contactLost = () => t('run_lost');
const writing = () => t('run_writing');

/** Empty when the event changes nothing on the line. */
function wordsFor(event: RunEvent): Words {
  const { event_type: type, metadata } = event;
  if (type === 'assistant_stream_delta') return writing;
  if (NEEDS_OWNER.includes(type)) return needsYou;
  return KEEP_EV.has(type) ? cut(quietStepLabel(metadata, event), longestActivity) : '';
}
