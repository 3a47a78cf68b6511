// A message that the live run can't take waits above the box. Each end of a turn in its own conversation lets one go.
import { cut } from '../../../../../shared/cut.ts';
import { iconButton } from '../../../../controls/icon-button.ts';
import { ownDirection } from '../../../../controls/row-parts.ts';
import { onAccountEnd } from '../../../../shared/account.ts';
import { $, button, el } from '../../../../shared/element.ts';
import { qv2 } from '../../../../shared/qv2.ts';
import { t, tf } from '../../../../words/lookup.ts';
import { isOpen, onPlace, place, stillHere, whenOpened } from '../../../ground/place/index.ts';
import { state } from '../../../ground/window-state.ts';
import { onStopAsked, sayAside } from '../../run/index.ts';
import { box, boxDraft, editBox } from '../box.ts';
import type { DraftPlace } from '../draft-keeper.ts';
import { keepInBox } from '../drafts.ts';
import { queueNotesWith, send } from '../send-message.ts';
import { onConversationBegun } from '../send-text.ts';
import {
  enqueue,
  forgetQueues,
  isStopped,
  mostWaiting,
  moveQueue,
  queueKey,
  readQueue,
  setStopped,
  takeOut,
} from './waiting-messages.ts';

/** Time for the settle to be painted, and to bring up a question or a further run. */
const releasePause = 120;
/** Of a message with a whole file in it, the beginning is enough to tell which it is. */
const longestShown = 400;

/** The queues whose turn was not seen to end. It is empty after a restart: old words never leave unasked. */
const awaitingEnd = new Set<string>();
const holds: (() => boolean)[] = [];
let releasing: ReturnType<typeof setTimeout> | undefined;

export function startMessageQueue() {
  queueNotesWith(queueNote);
  onAccountEnd(forgetQueues);
  onPlace('entered', paintQueue);
  onPlace('named', paintQueue);
  onPlace('left', () => {
    if (state.run.busy && readQueue(place).length) awaitingEnd.add(queueKey(place));
  });
  onConversationBegun((begun) => {
    moveQueue(begun.agentId, begun.conversationId);
    awaitingEnd.delete(queueKey({ ...begun, conversationId: '' }));
    awaitingEnd.add(queueKey(begun));
    paintQueue();
  });

  onStopAsked(() => stopQueue(place));
  qv2.onRunSettled((settled) => {
    if (settled.terminal_type === 'run_cancelled') stopQueue(settled);
    if (isOpen(settled.agentId, settled.conversationId)) releaseSoon();
  });
  whenOpened.fill('waitingMessages', (answer) => {
    if (answer && awaitingEnd.has(queueKey(place))) releaseSoon();
  });
}

/** While `waits` answers true, the agent expects something else of the owner, and no message leaves. */
export function holdQueueWhile(waits: () => boolean) {
  holds.push(waits);
}

function queueNote(writtenIn: DraftPlace, note: string): boolean {
  const outcome = enqueue(writtenIn, note);
  const here = isOpen(writtenIn.agentId, writtenIn.conversationId);
  if (outcome === 'full' && here) sayAside(() => tf('composer_queue_full', { count: mostWaiting }));
  if (outcome !== 'queued') return false;

  awaitingEnd.add(queueKey(writtenIn));
  if (here) {
    paintQueue();
    sayAside(() => t(isStopped(writtenIn) ? 'composer_queued_on_hold' : 'composer_queued'));
    // the run may have ended while it was offered the note
    if (state.run.runPhase && !state.run.busy) releaseSoon();
  }
  return true;
}

function stopQueue(where: DraftPlace) {
  setStopped(where, true);
  if (isOpen(where.agentId, where.conversationId)) paintQueue();
}

function resumeQueue() {
  setStopped(place, false);
  paintQueue();
  box().focus();
  releaseSoon();
}

function releaseSoon() {
  const here = stillHere('conversation');
  clearTimeout(releasing);
  if (!readQueue(place).length) return void awaitingEnd.delete(queueKey(place));
  awaitingEnd.add(queueKey(place));
  releasing = setTimeout(() => here() && !state.run.busy && release(), releasePause);
}

/** The message goes through the box, exactly as if the owner had sent it, and comes back there when that fails. */
function release() {
  awaitingEnd.delete(queueKey(place));
  if (isStopped(place)) return paintQueue(); // it can go on now
  if (boxDraft().text.trim() || holds.some((waits) => waits())) return;
  const text = takeOut(place, 0);
  if (text === undefined) return;
  paintQueue();
  keepInBox({ text });
  void send();
}

/** What is typed there already stays. */
function edit(index: number) {
  const text = takeOut(place, index) ?? '';
  paintQueue();
  editBox({ text: [boxDraft().text.trimEnd(), text].filter(Boolean).join('\n\n') });
}

function remove(index: number) {
  takeOut(place, index);
  paintQueue();
  box().focus();
}

function paintQueue() {
  const queue = readQueue(place);
  const bar = $('composer-queue');
  bar.classList.toggle('hidden', !queue.length);
  if (!queue.length) return bar.replaceChildren();
  const list = el('ol');
  list.append(...queue.map(drawMessage));
  const isHeld = isStopped(place);
  const title = el('p', 'composer-queue-title');
  title.append(
    el('span', '', () =>
      tf(isHeld ? 'composer_queue_stopped' : 'composer_queue_title', { count: queue.length }),
    ),
  );
  // while the run is still stopping, its end would put the queue on hold again
  if (isHeld && !state.run.busy)
    title.append(
      ' ',
      button('ghost tiny-btn', () => t('composer_queue_resume'), resumeQueue),
    );
  bar.replaceChildren(title, list);
}

function drawMessage(text: string, index: number) {
  const words = ownDirection('composer-queue-text', cut(text, longestShown));
  words.dataset.tip = words.textContent;
  const drop = iconButton(
    'close',
    () => t('composer_queue_remove'),
    () => remove(index),
  );
  drop.classList.add('composer-queue-drop');
  const item = el('li', 'composer-queue-item');
  item.append(
    words,
    button(
      'ghost tiny-btn',
      () => t('composer_queue_edit'),
      () => edit(index),
    ),
    drop,
  );
  return item;
}
