// The conversation: its messages, work that needs the owner, and what the agent is doing now.
import { loadingNote } from '../../../controls/load-notes.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { mdView } from '../../../shared/screen-markdown/md.ts';
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { stayAtEnd } from '../../../shared/stay-at-end.ts';
import { h } from '../../host/index.ts';
import { button } from '../../kits/making/index.ts';
import type { Conversation } from '../conversation/conversation.ts';
import type { Message } from '../conversation/messages.ts';
import type { Reply } from '../conversation/core.ts';
import { asksOwner } from '../model/status.ts';
import { isBuild, isTurn, shownCards, turnPhrase, type WorkCard } from '../model/work-cards.ts';
import { say } from '../parts.ts';
import type { Room } from '../room.ts';
import type { RoomActions } from '../room-actions.ts';
import { t } from '../words.ts';
import { cardRow } from './card-row.ts';
import { messageRow, type Said } from './message-row.ts';

const SETTLED = ['completed', 'approved', 'rejected', 'cancelled'];
const TROUBLED = ['failed', 'error', 'blocked', 'completed_with_errors', 'attention'];

/** Whether a card is shown in the conversation. The others are only counted, on the button for finished work. */
const isLive = (card: WorkCard) => {
  const status = card.status.toLowerCase();
  return (
    asksOwner(status) ||
    card.invitesToVideo ||
    TROUBLED.includes(status) ||
    isBuild(card) ||
    (!card.terminal && !SETTLED.includes(status))
  );
};

/** `product` returns the path of the result beside the conversation, for a message that is sent again. */
export function transcript(
  room: Room,
  conversation: Conversation,
  actions: RoomActions,
  { discovery, product }: { discovery: HTMLElement; product(): string },
) {
  const { state } = conversation;
  const waiting = loadingNote();
  const why = h('p.empty', { role: 'alert' });
  const trouble = h(
    '.fail-note',
    why,
    busyButton('ghost', () => t('request_retry'), conversation.retry),
  );
  // screen readers must not announce the messages of the first paint
  const log = h('ol.wr-messages', { role: 'log', ariaLabel: t('cr_wr_lib_messages'), 'aria-live': 'off' });
  const messages = rowsById<Said>(log, (said) =>
    messageRow(said, (message) => conversation.sendAgain(message, product)),
  );
  const cardList = h('ul.wr-cards');
  const around = { room, conversation, showResult: actions.showResult, isShort: true };
  const shortCard = cardRow(around);
  const cards = rowsById<WorkCard>(cardList, (card) => (isTurn(card) ? failedTurn(card) : shortCard(card)));
  const finishedWords = h('span');
  const finished = button(finishedWords, actions.showActivity, { kind: 'ghost', icon: 'check' });
  const replyList = h('.wr-replies');
  const replies = rowsById<Reply>(replyList, replyRow);
  const phrase = h('span');
  const typing = h('.wr-typing', h('span.spinner'), phrase);
  const content = h(
    '.ck-talk-column.wr-column',
    waiting,
    trouble,
    log,
    discovery,
    cardList,
    finished,
    replyList,
    typing,
  );
  const scroller = h('.ck-talk', { tabIndex: 0, role: 'region', ariaLabel: t('workroom_title') }, content);
  /** Scrolls along as the content grows, except in an empty conversation and while the owner is using the content. */
  const end = stayAtEnd(scroller, content, () => !state.messages.length || isInHand());
  const latest = button(t('cr_wr_latest'), toEnd, { kind: 'plain', icon: 'chevron', small: true });
  latest.classList.add('wr-latest');
  const node = h('.wr-transcript', scroller, latest);

  let shownMessages: Message[] | undefined;
  let shownCardList: WorkCard[] | undefined;

  const offerLatest = () => void (latest.hidden = end.following() || !state.messages.length);
  end.onMoved(offerLatest);

  function toEnd() {
    end.pinToEnd(true);
    offerLatest();
  }

  /** Whether scrolling must wait: the owner presses something, has selected text, or points at a card with a button. */
  function isInHand() {
    const selection = getSelection();
    const isSelected = !!selection && !selection.isCollapsed && scroller.contains(selection.anchorNode);
    return isSelected || scroller.matches(':active') || !!scroller.querySelector('.wr-card:hover button');
  }

  function failedTurn(first: WorkCard): LiveRow<WorkCard> {
    const reason = h('span.ck-error', { role: 'alert', dir: 'auto', 'data-row-name': '' });
    const again = button(t('request_retry'), askAgain, { small: true });
    function update(card: WorkCard) {
      say(reason, card.detail || t('cr_wr_could_not'));
      again.hidden = !canAskAgain(card);
    }
    function askAgain() {
      const last = state.messages.findLast(({ role }) => role === 'user');
      if (last) conversation.send({ text: last.text, imageRefs: last.sent?.imageRefs, product });
    }
    update(first);
    return { row: h('li.wr-card.ns-row', reason, again), update };
  }

  /** A failed run can be tried again only if it is the newest one: otherwise a later run may have succeeded. */
  function canAskAgain({ runId }: WorkCard) {
    const last = state.messages.findLast(({ role }) => role === 'user');
    const newestTurn = state.cards.findLast((card) => isTurn(card) && card.runId);
    return (
      !!last &&
      last.state !== 'failed' &&
      !state.pending &&
      !conversation.isWorking() &&
      newestTurn?.runId === runId
    );
  }

  // while a card's button is pressed, `paint` does nothing, or the button could move away; so paint after the release
  cardList.onpointerup = () => void requestAnimationFrame(paint);

  function paint() {
    if (cardList.querySelector('button:active')) return;
    waiting.hidden = !state.isLoading;
    say(why, state.trouble);
    trouble.hidden = !state.trouble;
    if (shownMessages !== state.messages) {
      const said = state.messages.filter(({ text }) => text.trim());
      messages.show(said.map((message) => ({ id: message.key, message })));
      shownMessages = state.messages;
    }
    discovery.hidden = !!state.messages.length || state.isLoading || !!state.trouble;

    const shown = shownCards(state.cards);
    const live = shown.filter(isLive);
    cards.show(live);
    cardList.hidden = !live.length;
    if (shownCardList !== state.cards) {
      const count = shown.length - live.length;
      say(finishedWords, t(count === 1 ? 'cr_wr_finished_one' : 'cr_wr_finished_many', { count }));
      finished.hidden = !count;
      shownCardList = state.cards;
    }

    const persisted = new Set(
      state.messages.filter(({ role }) => role === 'assistant').map(({ runId }) => runId),
    );
    const isWorking = conversation.isWorking();
    const growing = [...state.replies.values()].filter(
      ({ runId, text, isGrowing }) => !persisted.has(runId) && (text || isGrowing),
    );
    replies.show(growing.map((reply) => ({ ...reply, isGrowing: reply.isGrowing && isWorking })));
    paintTyping(!growing.length);
    end.pinToEnd(); // scrolling may have waited until now, because the owner was selecting or pressing something
    offerLatest();
    if (!state.isLoading && log.ariaLive === 'off') requestAnimationFrame(() => (log.ariaLive = 'polite'));
  }

  function paintTyping(isQuiet = !typing.hidden) {
    typing.hidden = !isQuiet || !(state.pending || conversation.isWorking());
    const doing = turnPhrase(state.cards, state.busySince ? Date.now() - state.busySince : 0);
    say(phrase, doing && `${doing}…`);
  }

  return {
    node,
    paint,
    /** Updates the line that tells what the agent is doing, whose text also changes as time passes. */
    paintTyping,
    toEnd,
    /** Scrolls to a message, if it is in the list. */
    goTo(id: string) {
      const row = [...log.children].find((one) => (one as HTMLElement).dataset.message === id);
      if (!(row instanceof HTMLElement)) return;
      end.letGo();
      row.scrollIntoView({ block: 'center' });
      row.focus({ preventScroll: true });
    },
  };
}

function replyRow(first: Reply): LiveRow<Reply> {
  const answer = mdView();
  const row = h('.wr-message', answer.node);
  let shown = '';
  function update({ text, isGrowing }: Reply) {
    if (text !== shown) answer.show(text, { growing: isGrowing });
    shown = text;
    row.classList.toggle('growing', isGrowing);
  }
  update(first);
  return { row, update };
}
