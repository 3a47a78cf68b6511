// The card of a question: collapsed to one line, or open with its choices and a text box.
import { whileBusy } from '../../../controls/busy-button.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { ownDirection } from '../../../controls/row-parts.ts';
import { $, button, el } from '../../../shared/element.ts';
import { isComposing, onEnter } from '../../../shared/keys.ts';
import { localize, nameField } from '../../../shared/localized-nodes.ts';
import { failedBecause } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { agentName } from '../../ground/place/index.ts';
import {
  actionRow,
  cardFrame,
  endCard,
  keepFocusInCard,
  nameCard,
  removeCard,
  statusLine,
  type Note,
} from './card-frame.ts';
import type { Choice, Question } from './question-model.ts';
import { shortAtFirst } from '../../../controls/short-at-first.ts';

/** What the owner has done with a question so far. Kept when the card is redrawn. */
export interface QuestionView {
  collapsed: boolean;
  draft: string;
  /** The value of the choice that was pressed. */
  picked: string;
  sending: boolean;
  resolved: boolean;
  error: string;
}

interface CardActions {
  send(answer: string): void;
  /** Stores the text of the box. */
  write(draft: string): void;
  /** Scrolls to the card of the access request. True if the card was found. */
  leadToRequest(): Promise<boolean>;
}

export type QuestionCard = ReturnType<typeof questionCard>;

export function questionCard(asked: Question, view: QuestionView, actions: CardActions) {
  const needsAccount = asked.connection_request_id !== '';
  const { card, head } = cardFrame('input-card', 'message', () =>
    t(needsAccount ? 'request_title' : 'needs_reply'),
  );
  nameCard(card, agentName(asked.agent_id), () =>
    needsAccount ? t('input_connection_hint') : asked.bottom_line || asked.question,
  );
  if (asked.id) card.dataset.inputRequestId = asked.id;

  const preview = ownDirection(
    'card-preview',
    needsAccount ? () => t('input_connection_hint') : asked.question,
  );
  const reopen = button('input-reopen', () => t('respond'), unfold);
  const close = closeButton(() => (view.resolved ? removeCard(card) : fold()));
  head.append(preview, reopen, close);

  const form = needsAccount ? undefined : answerForm(asked, view, actions);
  const toRequest = button('primary', () => t('input_open_connection'), leadToRequest);
  const status = statusLine();
  card.append(...bodyOf(asked), form?.element ?? actionRow(toRequest), status.element);
  card.onkeydown = (event) => {
    if (event.key !== 'Escape' || isComposing(event) || view.collapsed) return;
    event.stopPropagation();
    close.click();
  };

  function paint() {
    const { collapsed, sending, error } = view;
    card.classList.toggle('input-collapsed', collapsed);
    if (sending) keepFocusInCard(card);
    form?.paint();
    const failure = () => failedBecause(t('input_retry_hint'), error);
    status.say(error ? { words: failure, tone: 'bad' } : undefined);
    if (error && document.activeElement === card) form?.focus();
  }

  function fold() {
    view.collapsed = true;
    paint();
    $('input').focus();
  }

  function unfold() {
    view.collapsed = false;
    paint();
    card.scrollIntoView({ block: 'nearest' });
    (form ?? toRequest).focus();
  }

  async function leadToRequest() {
    await whileBusy(toRequest, async () => {
      const isFound = await actions.leadToRequest();
      if (view.resolved) return;
      status.say(isFound ? undefined : { words: () => t('input_connection_missing'), tone: 'bad' });
    });
  }

  function end(note: Note) {
    if (view.collapsed) return removeCard(card);
    keepFocusInCard(card);
    form?.paint();
    card.querySelector('.card-actions')?.remove();
    status.say(note);
    endCard(card);
  }

  paint();
  return { element: card, box: form?.box, paint, unfold, leadToRequest, end };
}

function closeButton(close: () => void) {
  const button = iconButton('close', () => t('close'), close);
  button.classList.add('input-close');
  return localize(button, () => t('input_closed_hint'), 'tip');
}

function bodyOf({ connection_request_id, bottom_line, question }: Question): HTMLElement[] {
  if (connection_request_id) return [el('p', '', () => t('input_connection_hint'))];
  if (!bottom_line) return [shortAtFirst(question, 1200, 'card-gist')];
  const gist = shortAtFirst(bottom_line, 280, 'card-gist');
  return question === bottom_line ? [gist] : [gist, shortAtFirst(question, 1200, 'card-detail')];
}

function answerForm({ choices, allow_freeform }: Question, view: QuestionView, { send, write }: CardActions) {
  const element = el('fieldset', 'input-form');
  const areOptions = choices.some(({ description, recommended }) => description || recommended);
  const buttons = choices.map((choice) => ({ choice, button: choiceButton(choice, areOptions, pick) }));
  if (choices.length) {
    const list = element.appendChild(el('div', areOptions ? 'input-options' : 'input-choices'));
    list.append(...buttons.map(({ button }) => button));
  }

  const box = allow_freeform || !choices.length ? el('textarea') : undefined;
  const sendButton = button('primary', () => t('send'), sendTyped);
  if (box) {
    nameField(box, () => t(choices.length ? 'input_other' : 'input_answer_placeholder'));
    box.rows = 2;
    box.dir = 'auto';
    box.value = view.draft;
    box.oninput = () => {
      write(box.value);
      if (box.value.trim()) view.picked = '';
      paint();
    };
    box.onkeydown = onEnter(sendTyped);
    element.appendChild(el('div', 'input-words')).append(box, actionRow(sendButton));
  }

  function pick({ value }: Choice) {
    view.picked = value;
    write('');
    if (box) box.value = '';
    send(value);
  }

  function sendTyped() {
    const answer = view.draft.trim() || view.picked;
    if (answer) send(answer);
    else box?.focus();
  }

  function paint() {
    element.disabled = view.sending || view.resolved;
    localize(sendButton, () => t(view.sending ? 'sending' : 'send'));
    for (const { choice, button } of buttons) button.classList.toggle('picked', choice.value === view.picked);
  }

  return { element, box, paint, focus: () => (box ?? buttons[0]?.button)?.focus() };
}

export function choiceButton(choice: Choice, asOption: boolean, pick: (choice: Choice) => void) {
  const { label, description, recommended } = choice;
  const button = el('button', recommended ? 'input-choice recommended' : 'input-choice');
  button.append(el('bdi', 'input-label', label));
  if (recommended) button.append(el('span', 'input-tag', () => t('input_recommended')));
  if (asOption && description)
    button.appendChild(el('span', 'input-about')).append(el('bdi', '', description));
  button.onclick = () => pick(choice);
  return button;
}
