// What all cards of the conversation share: their head, their status line, their buttons, and how they come and go.
import { shortened } from '../../../../shared/cut.ts';
import { ARM_DELAY_MS } from '../../../../shared/records/approval.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { $, el } from '../../../shared/element.ts';
import { readOut } from '../../../shared/read-out.ts';
import { localize } from '../../../words/bound-texts.ts';
import { transcript } from '../transcript/index.ts';

/** Follows the window's language. */
type Words = () => string;

export interface Note {
  words: Words;
  tone?: 'ok' | 'bad';
}

const flashMs = 1600;
const longestName = 280;

const ended = new Set<HTMLElement>();
let shiftTimer: number | undefined;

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

/** Who wants what, where the title doesn't say so: a screen reader tells it as the card comes, and of the whole card. */
export function nameCard(card: HTMLElement, who: string, what: Words) {
  const name = () => shortened([who, what()].filter(Boolean).join(': '), longestName);
  localize(card, name, 'ariaLabel');
}

/** It takes no room while it says nothing. */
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

/** A decided card makes room for the next: the second half of a double click must not decide that one too. */
export function cardButton(look: string, label: Words, press: (button: HTMLButtonElement) => unknown) {
  const button = el('button', look, label);
  button.onclick = ({ detail: clicks }) => void (clicks < 2 && press(button));
  return button;
}

/** It takes no further press until its work is done. */
export function busyCardButton(look: string, label: Words, work: () => unknown) {
  return cardButton(look, label, (button) => whileBusy(button, work));
}

export function actionRow(...buttons: HTMLElement[]) {
  const row = el('div', 'card-actions');
  row.append(...buttons);
  return row;
}

/** A decision that the owner must see. */
export function showCard(card: HTMLElement) {
  transcript().keepAtEnd(card);
  transcript().pinToEnd(true);
  holdClicks(card);
  readOut(card.ariaLabel ?? '');
}

/** When a card comes, goes or changes, another's button may slide under the pointer: for a moment none takes a click. */
export function holdClicks(card: HTMLElement) {
  const cards = card.closest('.transcript-cards');
  if (!cards) return;
  cards.classList.add('shifting');
  clearTimeout(shiftTimer);
  shiftTimer = window.setTimeout(() => cards.classList.remove('shifting'), ARM_DELAY_MS);
}

/** The owner was led here for this card. It takes the focus itself: none of its buttons may be pressed by accident. */
export function pointAt(card: HTMLElement) {
  card.scrollIntoView({ block: 'center' });
  card.focus({ preventScroll: true });
  card.classList.add('flash');
  setTimeout(() => card.classList.remove('flash'), flashMs);
}

/** Before its controls go or are disabled: the keyboard would fall out of the card with them. */
export function holdFocus(card: HTMLElement) {
  if (card.contains(document.activeElement)) card.focus({ preventScroll: true });
}

export function removeCard(card: HTMLElement) {
  releaseFocus(card);
  holdClicks(card);
  card.remove();
}

/**
 * The card stands until the next paint. Unless another one waits above it, it joins the rows, so that what follows
 * from the decision appears under it.
 */
export function endCard(card: HTMLElement) {
  if (!card.isConnected || ended.has(card)) return;
  releaseFocus(card);
  holdClicks(card);
  card.classList.add('resolved');
  ended.add(card);
  if (!card.previousElementSibling) transcript().add(card);
}

function releaseFocus(card: HTMLElement) {
  if (card.contains(document.activeElement)) $('input').focus();
}
