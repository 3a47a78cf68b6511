// What all cards in the conversation share: head, status line, buttons, and how cards appear and disappear.
import { shortened } from '../../../../shared/cut.ts';
import { ignoreClicksBriefly } from '../../../controls/ignored-clicks.ts';
import { iconEl } from '../../../look/icons.ts';
import { $, el } from '../../../shared/element.ts';
import { readOut } from '../../../shared/read-out.ts';
import { localize } from '../../../words/bound-texts.ts';
import { transcript } from '../transcript/index.ts';

/** A text, given as a function so that the text follows the window's language. */
type Words = () => string;

export interface Note {
  words: Words;
  tone?: 'ok' | 'bad';
}

const flashMs = 1600;
const longestName = 280;

const ended = new Set<HTMLElement>();

export function startCardFrames() {
  transcript().onPainted(() => {
    for (const card of ended) removeCard(card);
    ended.clear();
  });
}

export function cardFrame(kind: string, icon: string, title: Words) {
  const card = el('section', `approval-card ${kind}`);
  card.role = 'group';
  card.tabIndex = -1;
  localize(card, title, 'ariaLabel');
  const head = card.appendChild(el('div', 'card-head'));
  head.append(iconEl(icon, 16), el('span', 'card-title', title));
  return { card, head };
}

/** Sets what screen readers say when the card appears or gets the focus: who wants what. */
export function nameCard(card: HTMLElement, who: string, what: Words) {
  const name = () => shortened([who, what()].filter(Boolean).join(': '), longestName);
  localize(card, name, 'ariaLabel');
}

/** The line for notes on a card, which takes no space while empty. */
export function statusLine() {
  const element = el('p', 'card-status');
  element.role = 'status';
  return {
    element,
    say(note?: Note) {
      element.className = `card-status ${note?.tone ?? ''}`.trim();
      if (note) localize(element, note.words);
      else element.replaceChildren();
    },
  };
}

export function actionRow(...buttons: HTMLElement[]) {
  const row = el('div', 'card-actions');
  row.append(...buttons);
  return row;
}

/** Adds the card at the end of the conversation and scrolls to it, because the owner must see the card. */
export function showCard(card: HTMLElement) {
  transcript().keepAtEnd(card);
  transcript().pinToEnd(true);
  noteCardsMove(card);
  readOut(card.ariaLabel ?? '');
}

/** Call it when a card comes, changes or goes: buttons of all cards may move, so none takes a click for a moment. */
export function noteCardsMove(card: HTMLElement) {
  const cards = card.closest<HTMLElement>('.transcript-cards');
  if (cards) ignoreClicksBriefly(cards);
}

/**
 * Scrolls to the card and highlights it. With `takesFocus`, the card itself gets the focus, not a button that could be
 * pressed by mistake. Pass false if the owner is doing something else by now, such as writing.
 */
export function pointAt(card: HTMLElement, takesFocus: boolean) {
  card.scrollIntoView({ block: 'center' });
  if (takesFocus) card.focus({ preventScroll: true });
  card.classList.add('flash');
  setTimeout(() => card.classList.remove('flash'), flashMs);
}

/** Call before removing or disabling the card's controls: otherwise the focus would leave the card. */
export function keepFocusInCard(card: HTMLElement) {
  if (card.contains(document.activeElement)) card.focus({ preventScroll: true });
}

export function removeCard(card: HTMLElement) {
  releaseFocus(card);
  noteCardsMove(card);
  card.remove();
}

/** Marks the card as decided. It moves up among the messages, unless another card waits above it. */
export function endCard(card: HTMLElement) {
  if (!card.isConnected || ended.has(card)) return;
  releaseFocus(card);
  noteCardsMove(card);
  card.classList.add('resolved');
  ended.add(card);
  if (!card.previousElementSibling) transcript().add(card);
}

function releaseFocus(card: HTMLElement) {
  if (card.contains(document.activeElement)) $('input').focus();
}
