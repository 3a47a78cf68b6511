// The one pending question of the open conversation: how it is found, answered and ended.
import { ARM_DELAY_MS } from '../../../../shared/records/approval.ts';
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import type { RunEvent } from '../../../../shared/run-events.ts';
import { $ } from '../../../shared/element.ts';
import { listeners } from '../../../shared/listeners.ts';
import { placeOfFocus } from '../../../controls/lost-focus.ts';
import { openCopy, type WorkingCopy } from '../../../controls/working-copy.ts';
import { t } from '../../../words/lookup.ts';
import { isOverlayOpen } from '../../ground/layout/index.ts';
import { isOpen, stateOfVisit, place, whenOpened, whenSettled } from '../../ground/place/index.ts';
import { boxDraft, checkBeforeSend, holdQueueWhile, sendText, type SendResult } from '../composer/index.ts';
import { onRunEvent, readLoggedRuns, sayAside } from '../run/index.ts';
import { leadToRequest, onRequestEnded } from './access-requests.ts';
import { removeCard, showCard, type Note } from './card-frame.ts';
import { questionCard, type QuestionCard, type QuestionView } from './question-card.ts';
import {
  inputRequestFrom,
  questionInLog,
  questionKey,
  waitingMessage,
  type Question,
} from './question-model.ts';

const endings = {
  answered: { words: () => t('input_answered'), tone: 'ok' },
  stale: { words: () => t('input_stale'), tone: 'bad' },
  connection: { words: () => `${t('request_title')} · ${t('activity_status_completed')}`, tone: 'ok' },
} satisfies Record<string, Note>;

/**
 * How long to wait for the past events of a reopened run. If none of these events answers the question, the question is
 * still open.
 */
const catchingUpMs = 400;

/** Maps each question's key to the state of its card, with the unsent answer. Kept until the page is closed. */
const views = new Map<string, QuestionView & { copy: WorkingCopy<{ draft: string }> }>();
const visit = stateOfVisit('conversation', (): { open?: Open; askedInStream?: Question } => ({}));

interface Open {
  asked: Question;
  card: QuestionCard;
  /**
   * The composer sends nothing until this time: the owner may still be ending a text that was meant for something else.
   */
  heldUntil: number;
}

const ended = listeners<Question>();

/** Adds a listener, called with a question that was answered or turned out to be closed. */
export const onQuestionEnded = ended.add;

export function startQuestions() {
  whenOpened.fill('openQuestion', (answer) => void recover(answer?.messages));
  whenSettled.fill('openQuestion', ({ messages }) => void recover(messages));
  onRunEvent('user_input_requested', (event, { restored }) => hearAsked(event, restored));
  onRunEvent('user_input_received', (_event, { restored }) => hearAnswered(restored));
  onRequestEnded((requestId) => {
    const asked = visit().open?.asked;
    if (asked?.connection_request_id === requestId) end(asked, 'connection');
  });
  checkBeforeSend(claimComposer);
  holdQueueWhile(() => visit().open !== undefined);
}

/** Answers a question of the open conversation from another view than its card. The card shows the result. */
export function answerQuestion(answer: string, inputRequestId = ''): Promise<SendResult> {
  const asked = visit().open?.asked;
  if (asked && (!inputRequestId || inputRequestId === asked.mission_request_id)) return send(asked, answer);
  const id = inputRequestId ? `answer ${inputRequestId}` : undefined;
  return sendText(answer, answer, { id, inputRequestId, answering: true });
}

const metHere = () => ({ agent_id: place.agentId, conversation_id: place.conversationId });

function viewOf(asked: Question) {
  const key = questionKey(asked);
  const known = views.get(key);
  if (known) return known;
  const copy = openCopy({ id: key, isRecord: false, name: 'needs_reply' }, { draft: '' });
  const fresh = { ...copy.value(), picked: '', sending: false, resolved: false, error: '' };
  const view = { ...fresh, collapsed: !asked.choices.length, copy };
  views.set(key, view);
  return view;
}

function write(asked: Question, draft: string) {
  const view = viewOf(asked);
  view.draft = draft;
  view.copy.change({ draft: draft.trim() && draft });
}

function cardOf(asked: Question): QuestionCard | undefined {
  const { open } = visit();
  return open && questionKey(open.asked) === questionKey(asked) ? open.card : undefined;
}

function hearAsked(event: RunEvent, restored: boolean) {
  const asked = inputRequestFrom(event, { ...metHere(), question: event.message });
  if (!asked) return;
  visit().askedInStream = asked;
  if (!restored) return draw(asked);
  setTimeout(() => visit().askedInStream === asked && draw(asked), catchingUpMs);
}

/**
 * Closes the question that was answered. A `restored` event is replayed from the run's past: it answers the last
 * question that was replayed before it.
 */
function hearAnswered(restored: boolean) {
  const { open, askedInStream } = visit();
  if (!restored) return open && end(open.asked, 'answered');
  if (!askedInStream) return;
  write(askedInStream, '');
  viewOf(askedInStream).resolved = true;
  if (cardOf(askedInStream)) clear();
}

async function recover(messages: ChatMessage[] = []) {
  const waiting = waitingMessage(messages);
  if (!waiting) return;
  if (waiting === 'closed') return clear();
  const stored = inputRequestFrom(waiting, metHere());
  if (stored) return draw(stored);
  if (visit().open) return;
  const runs = await readLoggedRuns();
  const logged = runs && questionInLog(runs, { ...metHere(), run_id: waiting.run_id });
  if (logged && !visit().open) draw(logged);
}

/** Draws the question's card. A card that is already shown isn't redrawn, because the owner may be typing in it. */
function draw(asked: Question) {
  if (!isOpen(asked.agent_id, asked.conversation_id)) return;
  const view = viewOf(asked);
  if (view.resolved || cardOf(asked)) return;
  clear();
  const card = questionCard(asked, view, {
    send: (answer) => void send(asked, answer),
    write: (draft) => write(asked, draft),
    leadToRequest: () => leadToRequest(asked.connection_request_id),
  });
  const heldUntil = boxDraft().text ? performance.now() + ARM_DELAY_MS : 0;
  visit().open = { asked, card, heldUntil };
  showCard(card.element);
  if (!view.collapsed && !isOwnerOccupied()) card.box?.focus({ preventScroll: true });
}

/** True if the owner is busy in a dialog or another field: a new question must not take the focus then. */
function isOwnerOccupied() {
  const focused = placeOfFocus();
  const composer = $<HTMLTextAreaElement>('input');
  if (focused === composer) return composer.value !== '';
  return isOverlayOpen() || Boolean(focused.closest('input, textarea, select, [data-keeps-focus]'));
}

function clear() {
  const { open } = visit();
  if (open) removeCard(open.card.element);
  visit().open = undefined;
}

function end(asked: Question, ending: keyof typeof endings) {
  write(asked, '');
  Object.assign(viewOf(asked), { resolved: true, sending: false, error: '' });
  ended.tell(asked);
  const card = cardOf(asked);
  if (!card) return;
  visit().open = undefined;
  card.end(endings[ending]);
  // put the question above the owner's answer, which is already shown
  const above = card.element.previousElementSibling;
  if (above?.matches('.msg.user:not([data-message-id])') && ending === 'answered') above.before(card.element);
}

function change(asked: Question, changes: Partial<QuestionView>) {
  const view = viewOf(asked);
  if (view.resolved) return;
  Object.assign(view, changes);
  cardOf(asked)?.paint();
}

const asAnswerTo = (asked: Question) => ({
  id: `answer ${questionKey(asked)}`,
  inputRequestId: asked.mission_request_id,
  answering: true,
});

async function send(asked: Question, answer: string): Promise<SendResult> {
  if (viewOf(asked).sending) return { ok: false, error: 'busy' };
  change(asked, { sending: true, error: '' });
  const result = await sendText(answer, answer, asAnswerTo(asked));
  takeResult(asked, result);
  if (!result.ok) change(asked, { error: result.error || t('send_error'), collapsed: false });
  return result;
}

function takeResult(asked: Question, result: SendResult) {
  if (result.ok) return end(asked, 'answered');
  if (!result.stale) return change(asked, { sending: false });
  // unfolds the card: a collapsed one disappears with its question, but the owner has to read why the answer failed
  change(asked, { collapsed: false });
  end(asked, 'stale');
}

/** Takes a message from the composer as the answer, while a question is open. */
function claimComposer() {
  const { open } = visit();
  if (!open) return undefined;
  const { asked, card, heldUntil } = open;
  if (asked.connection_request_id) {
    sayAside(() => t('input_connection_hint'));
    card.unfold();
    void card.leadToRequest();
    return 'hold';
  }
  if (viewOf(asked).sending || performance.now() < heldUntil) return 'hold';
  change(asked, { sending: true, error: '' });
  return { ...asAnswerTo(asked), onResult: (result: SendResult) => takeResult(asked, result) };
}
