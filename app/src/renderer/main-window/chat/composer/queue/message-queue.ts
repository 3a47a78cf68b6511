// Messages that the live run can't take are queued above the text box. When a turn ends in a conversation, open or not,
// the next message of its queue is sent. If the turn ended unexpectedly, the queued messages wait for the owner.
import { cut } from '../../../../../shared/cut.ts';
import type { RunSettled } from '../../../../../shared/run-events.ts';
import { iconButton } from '../../../../controls/icon-button.ts';
import { ignoreClicksBriefly } from '../../../../controls/ignored-clicks.ts';
import { ownDirection } from '../../../../controls/row-parts.ts';
import { onAccountEnd } from '../../../../shared/account.ts';
import { $, button, el } from '../../../../shared/element.ts';
import { onOutdated } from '../../../../shared/outdated.ts';
import { qv2, qv2In } from '../../../../shared/qv2.ts';
import { t, tf } from '../../../../words/lookup.ts';
import { businesses } from '../../../ground/businesses/index.ts';
import {
  isBegun,
  isOpen,
  onPlace,
  onRenamed,
  openPlaceKeys,
  whenOpened,
} from '../../../ground/place/index.ts';
import { state } from '../../../ground/window-state.ts';
import { onStopAsked, sayAside } from '../../run/index.ts';
import { box } from '../box.ts';
import type { DraftPlace } from '../draft-keeper.ts';
import { drafts } from '../drafts.ts';
import { isBusyWith, onUnsent } from '../messages-being-sent.ts';
import { noteQueue } from '../note-queue.ts';
import { BUSY, sendInto } from '../send-text.ts';
import {
  dropWaiting,
  enqueue,
  forgetQueues,
  holdMessages,
  mostWaiting,
  moveQueue,
  nameWaiting,
  queuePlaces,
  readQueue,
  takeOut,
  type Hold,
  type WaitingMessage,
} from './waiting-messages.ts';

/** The pause before the next message is sent, in which a question or another run may still appear. */
const releasePause = 120;
/** A queued message may contain a whole file, so only its beginning is shown. */
const longestShown = 400;
/** After a restart, messages that were queued longer ago than this wait for the owner. */
const oldAfterMs = 12 * 60 * 60_000;

/** Maps the state in which a run has stopped to the reason why queued messages then wait for the owner. */
const endings: Record<string, Hold> = {
  ...{ cancelled: 'stopped', stopped: 'stopped', failed: 'failed', error: 'failed', blocked: 'failed' },
  ...{ awaiting_approval: 'asked', awaiting_user_input: 'asked', pending: 'asked' },
};
const waitConditions: (() => boolean)[] = [];
/** Conversations whose run the owner is stopping in this window. Messages queued after that begin the next run. */
const stoppedHere = new Set<string>();
/** Conversations whose run can't be followed any more, so its end won't be reported. */
const lost: DraftPlace[] = [];
const releasing = new Set<string>();
/** Ids of queued messages that are being sent, and therefore already show in the conversation. */
const leaving = new Set<string>();

const keyOf = ({ agentId, conversationId }: DraftPlace) => `${agentId} ${conversationId}`;

export function startMessageQueue() {
  Object.assign(noteQueue, { takes: queueNote, isAhead } satisfies typeof noteQueue);
  onAccountEnd(forgetQueues);
  onPlace('entered', paintQueue);
  onPlace('named', paintQueue);
  onRenamed(({ agentId, from, to }) => {
    moveQueue({ agentId, conversationId: from }, { agentId, conversationId: to });
    paintQueue();
  });

  onStopAsked(() => {
    stoppedHere.add(keyOf(openPlaceKeys()));
    holdForOwner(openPlaceKeys(), 'stopped');
  });
  qv2.onRunSettled(hearEnd);
  onUnsent(({ agentId, conversation, isTriedAgain }) => {
    const place = { agentId, conversationId: conversation };
    if (!isTriedAgain) return holdForOwner(place, 'unsent');
    holdMessages(place, ({ held }) => (held === 'unsent' ? undefined : held));
    paintQueue();
  });
  onOutdated(() => lost.splice(0).forEach((place) => void continueQueue(place)));
  whenOpened.fill('waitingMessages', (answer) => {
    if (answer && !answer.active_run) void continueQueue(openPlaceKeys());
  });
}

/** Call this after a restart, when it is known which of the messages sent before have arrived. */
export function resumeQueues() {
  for (const place of queuePlaces()) {
    holdMessages(place, ({ held, at }) => held ?? (Date.now() - at > oldAfterMs ? 'old' : undefined));
    void continueQueue(place);
  }
}

/** Registers `waits`. While it returns true, for example because a question is open, no queued message is sent. */
export function holdQueueWhile(waits: () => boolean) {
  waitConditions.push(waits);
}

/**
 * Whether a new message has to wait behind queued ones. Queued messages that wait for the owner or are just being sent
 * don't count.
 */
const isAhead = (place: DraftPlace) => readQueue(place).some(waitsForItsTurn);
const isLeaving = ({ id = '' }: WaitingMessage) => leaving.has(id);
const waitsForItsTurn = (one: WaitingMessage) => !one.held && !isLeaving(one);

function queueNote(writtenIn: DraftPlace, text: string, business: string): boolean {
  const outcome = enqueue(writtenIn, { text, business });
  const here = isOpen(writtenIn.agentId, writtenIn.conversationId);
  if (outcome === 'full' && here) sayAside(() => tf('composer_queue_full', { count: mostWaiting }));
  if (outcome !== 'queued') return false;
  if (here) {
    paintQueue();
    sayAside(() => t('composer_queued'));
  }
  // the run may have ended before the message was queued, and a run's end is reported only once
  if (!here || !state.run.busy) void continueQueue(writtenIn);
  return true;
}

/** Makes the queued messages wait for the owner. Messages that already wait for another reason keep that reason. */
function holdForOwner(place: DraftPlace, why: Hold) {
  holdMessages(place, ({ held }) => held ?? why);
  if (isOpen(place.agentId, place.conversationId)) paintQueue();
}

function hearEnd(settled: RunSettled) {
  const { kind, terminal_type = '', active_run } = settled;
  if (kind === 'lost') return void lost.push(settled);
  const wasStoppedHere = stoppedHere.delete(keyOf(settled));
  if (kind === 'paused') return holdForOwner(settled, terminal_type === 'run_blocked' ? 'failed' : 'asked');
  if (/failed|error/.test(terminal_type)) return holdForOwner(settled, 'failed');
  if (terminal_type === 'run_cancelled' && !wasStoppedHere) return holdForOwner(settled, 'stopped');
  if (!active_run) releaseAnswered(settled);
}

/** Releases the messages that waited because the agent asked the owner something: the owner has answered. */
function releaseAnswered(place: DraftPlace) {
  holdMessages(place, ({ held }) => (held === 'asked' ? undefined : held));
  releaseSoon(place);
}

function releaseSoon(place: DraftPlace) {
  const key = keyOf(place);
  if (releasing.has(key)) return;
  releasing.add(key);
  setTimeout(() => {
    releasing.delete(key);
    release(place);
  }, releasePause);
}

const asksOwner = ({ agentId, conversationId }: DraftPlace) =>
  isOpen(agentId, conversationId) && waitConditions.some((waits) => waits());

function release(place: DraftPlace) {
  const isHere = isOpen(place.agentId, place.conversationId);
  // the agent is busy; when its turn ends, the next message is released
  if ((isHere && state.run.busy) || isBusyWith(place.agentId, place.conversationId)) return;
  if (asksOwner(place)) return holdForOwner(place, 'asked');
  const next = readQueue(place).findIndex(waitsForItsTurn);
  if (next >= 0) void sendQueued(place, next, () => paintMoved(place));
  else if (isHere) paintQueue();
}

async function sendQueued(place: DraftPlace, index: number, paint = paintQueue) {
  const message = nameWaiting(place, index);
  if (!message || leaving.has(message.id)) return;
  const { id, text } = message;
  leaving.add(id);
  paint();
  const result = await sendInto(place, text, { id, calls: callsOf(message), waitsForTurn: true });
  leaving.delete(id);
  if (result.ok) dropWaiting(id);
  else if (result.error === BUSY) waitForEnd(place, id);
  if (result.ok) paintQueue();
  else paintMoved(place);
}

/**
 * Keeps a message in the queue that was refused because another page or device has started a run. The message is sent
 * once that run has ended.
 */
function waitForEnd(place: DraftPlace, id: string) {
  holdMessages(place, (one) => (one.id === id ? undefined : one.held));
  void continueQueue(place);
}

const callsOf = ({ business }: WaitingMessage) => qv2In(business || businesses.selected);

/** Sends the next queued message if the run has ended unnoticed. Asks the platform whether and how it ended. */
async function continueQueue(place: DraftPlace) {
  const next = readQueue(place).find(waitsForItsTurn);
  const { agentId, conversationId } = place;
  if (!next || !conversationId || isBegun(conversationId)) return;
  // the agent is busy; when its turn ends, the next message is released
  if (isBusyWith(agentId, conversationId)) return;
  if (asksOwner(place)) return holdForOwner(place, 'asked');
  const calls = callsOf(next);
  try {
    // drops the message from the queue if it had arrived just before the app was killed
    if (next.id && (await qv2.sentMessage(next.id)).arrived) {
      dropWaiting(next.id);
      paintMoved(place);
    }
    const [{ active_run }, { runs = [] }] = await Promise.all([
      calls.listMessages(agentId, conversationId),
      calls.activityLog(agentId, conversationId),
    ]);
    if (active_run?.id)
      return void (await calls.followRun(agentId, conversationId, String(active_run.id), 'follow'));
    const [last] = runs.toSorted((one, other) =>
      String(other.created_at).localeCompare(String(one.created_at)),
    );
    const why = endings[last?.status ?? ''];
    if (!why || (why === 'stopped' && stoppedHere.has(keyOf(place)))) releaseAnswered(place);
    else holdForOwner(place, why);
  } catch (failure) {
    console.error('Nobody could say whether a queued message may leave', failure);
    holdForOwner(place, 'unsent');
  }
}

/** Moves a queued message to the text box, after the text that is already in it. */
function edit(index: number) {
  const { text = '', id } = takeOut(openPlaceKeys(), index) ?? {};
  paintQueue();
  // the message may already have been sent: with the same id, the platform won't take it twice
  drafts.add(openPlaceKeys(), text, { message: id });
  box().focus();
}

function remove(index: number) {
  takeOut(openPlaceKeys(), index);
  paintQueue();
  box().focus();
}

function sendNow(index: number) {
  void sendQueued(openPlaceKeys(), index);
  box().focus();
}

const reasons = {
  stopped: 'composer_queue_stopped',
  failed: 'composer_queue_failed',
  asked: 'composer_queue_asked',
  old: 'composer_queue_old',
  unsent: 'composer_queue_failed',
} as const;

/**
 * Repaints the queue after a message has left or returned without a click of the owner. Clicks are then ignored for a
 * moment, because the buttons of the other messages have moved.
 */
function paintMoved({ agentId, conversationId }: DraftPlace) {
  paintQueue();
  if (isOpen(agentId, conversationId)) ignoreClicksBriefly($('composer-queue'));
}

function paintQueue() {
  const stored = readQueue(openPlaceKeys());
  const queue = stored.filter((one) => !isLeaving(one));
  const bar = $('composer-queue');
  bar.classList.toggle('hidden', !queue.length);
  if (!queue.length) return bar.replaceChildren();
  const list = el('ol');
  list.append(...queue.map((one) => drawMessage(one, stored.indexOf(one))));
  const whyHeld = queue.find((one) => one.held)?.held;
  const title = el('p', 'composer-queue-title', () =>
    tf(whyHeld ? reasons[whyHeld] : 'composer_queue_title', { count: queue.length }),
  );
  bar.replaceChildren(title, list);
}

function drawMessage({ text, held }: WaitingMessage, index: number) {
  const words = ownDirection('composer-queue-text', cut(text, longestShown));
  words.dataset.tip = words.textContent;
  words.dataset.rowName = '';
  const drop = iconButton(
    'close',
    () => t('composer_queue_remove'),
    () => remove(index),
  );
  drop.classList.add('composer-queue-drop');
  const item = el('li', 'composer-queue-item');
  item.append(words);
  // a message has no "Send" button during a run, when it couldn't be sent anyway
  if (held && !state.run.busy)
    item.append(
      button(
        'ghost tiny-btn',
        () => t('composer_queue_send'),
        () => sendNow(index),
      ),
    );
  item.append(
    button(
      'ghost tiny-btn',
      () => t('edit'),
      () => edit(index),
    ),
    drop,
  );
  return item;
}
