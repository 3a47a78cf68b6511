// The buttons of a request's card. The buttons only pass the answer on: the main process accepts or refuses it.
import type { ApprovalCard, OwnerAnswer } from '../../shared/records/approval.ts';
import { iconEl } from '../look/icons.ts';
import { el } from '../shared/element.ts';
import { qv2 } from '../shared/qv2.ts';
import { t } from '../words/lookup.ts';
import { countdown } from './countdown.ts';
import { codePlace, offersOf, type Offer } from './offers.ts';
import { codeNodes } from './text-blocks.ts';

export interface AnswerControls {
  element: HTMLElement;
  /** Answers like a click on a button. Does nothing before the buttons are enabled or while an answer is being sent. */
  answer(answer: OwnerAnswer): void;
  closeMenu(): void;
}

/**
 * The main process refuses answers given right after a card has appeared, since the owner may have meant to click
 * something else. The buttons are enabled this many milliseconds after it accepts answers, because the page's timer may
 * run ahead of its clock.
 */
const armingSlack = 20;
/** The buttons are enabled after this time at the latest, in case the computer's clock is set back meanwhile. */
const LONGEST_WAIT_MS = 1000;

export function answerControls(card: ApprovalCard, offers = offersOf(card)): AnswerControls {
  const element = el('fieldset', 'ask-answers');
  element.disabled = true;
  const wait = card.armed_at + armingSlack - Date.now();
  setTimeout(() => (element.disabled = false), Math.min(wait, LONGEST_WAIT_MS));

  async function send(answer: OwnerAnswer) {
    if (element.disabled) return;
    element.disabled = true;
    const receipt = await qv2.approvalAnswer(card.id, answer).catch((failure: unknown) => {
      console.error('The answer did not arrive', failure);
    });
    element.disabled = receipt?.ok === true;
  }
  const answer = (given: OwnerAnswer) => void send(given);

  const allow = el('button', 'primary ask-allow', () => t('perm_allow_once'));
  allow.onclick = () => answer({ choice: 'allow' });
  const deny = el('button', 'ask-deny', () => t('perm_deny'));
  deny.onclick = () => answer({ choice: 'deny' });

  const menu = el('div', 'ask-menu');
  menu.append(...offers.map((offer) => offerButton(offer, answer)));
  const more = el('button', 'ghost ask-more');
  more.append(
    el('span', '', () => t('perm_always')),
    iconEl('chevron', 14),
  );
  function showMenu(isOpen: boolean) {
    more.ariaExpanded = String(isOpen);
    menu.classList.toggle('hidden', !isOpen);
  }
  more.onclick = () => showMenu(more.ariaExpanded !== 'true');
  showMenu(false);

  const row = el('div', 'ask-actions');
  row.append(allow, more, countdown(card.expires_at), deny);
  element.append(row, menu);
  return { element, answer, closeMenu: () => showMenu(false) };
}

function offerButton({ words, code, answer }: Offer, give: (answer: OwnerAnswer) => void) {
  const label = el('span');
  const wordsAt = (at: number) => el('span', '', () => words().split(codePlace)[at] ?? '');
  label.append(wordsAt(0));
  if (code) {
    const codeFace = el('code');
    codeFace.dir = 'ltr';
    codeFace.append(...codeNodes(code));
    label.append(codeFace, wordsAt(1));
  }
  const button = el('button', answer.choice === 'deny' ? 'list-row danger' : 'list-row');
  button.append(label);
  button.onclick = () => give(answer);
  return button;
}
