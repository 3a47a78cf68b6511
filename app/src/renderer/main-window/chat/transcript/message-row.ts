// One message on screen: the sender, the text, and the buttons under it.
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { iconEl } from '../../../look/icons.ts';
import { el } from '../../../shared/element.ts';
import { linesInto, markdownView } from '../../../shared/chat-markdown/draw.ts';
import { paintOrder } from '../../ground/place/index.ts';
import { splitAttachments, type AttachedFile } from './attachments.ts';
import { deliveryFacts } from './delivery-facts.ts';
import { addCodeCopy } from './message-actions.ts';
import { idOf, isNote, isOwners } from './patch-rule.ts';

/** The conversation that a transcript shows: the open one, or the second one beside it. */
export interface TranscriptPlace {
  readonly agentId: string;
  /** The conversation's id; empty while the conversation is new. */
  readonly conversationId: string;
  agentName(): string;
}

export interface MessageRow {
  readonly element: HTMLElement;
  readonly body: HTMLElement;
  readonly place: TranscriptPlace;
  /** The message in its latest version from the platform. */
  message: ChatMessage;
}

/** The features that add buttons to the bar under a message, in this order. A message without text has no bar. */
export const rowActions = paintOrder<MessageRow & { bar: HTMLElement }>()(
  'copy',
  'editAndResend',
  'turnActions',
);

/**
 * Runs when an agent's message is drawn completely, and again once the platform has stored a message that was drawn
 * while it came in. `media` loads the files for the `data-src` placeholders in the message's body.
 */
export const whenReplyDrawn = paintOrder<MessageRow>()('media');

export function buildMessageRow(message: ChatMessage, place: TranscriptPlace): MessageRow {
  const row = emptyRow(message, place);
  if (isOwners(message)) paintUserBody(row.body, message.content);
  else replyView(row).show(message.content);
  completeRow(row, message);
  return row;
}

export function emptyRow(message: ChatMessage, place: TranscriptPlace): MessageRow {
  const element = el('div', isOwners(message) ? 'msg user' : 'msg agent');
  if (!isOwners(message)) element.append(el('div', 'who', () => place.agentName()));
  return { element, body: element.appendChild(el('div', 'body')), place, message };
}

export const replyView = (row: MessageRow) => markdownView(row.body, addCodeCopy);

/** Draws all but the text. Called again when the platform has stored a message that this window had drawn before. */
export function completeRow(row: MessageRow, message: ChatMessage) {
  const { element, body } = row;
  row.message = message;
  if (isNote(message)) element.classList.add('msg-note');
  if (idOf(message)) element.dataset.messageId = idOf(message);
  if (message.created_at) element.dataset.at = message.created_at;
  if (isOwners(message) && message.metadata?.lane_input === 'joined') element.dataset.joined = '1';

  while (body.nextSibling) body.nextSibling.remove();
  if (message.content.trim()) {
    rowActions.run({ ...row, bar: element.appendChild(el('div', 'msg-actions')) });
  }
  if (isOwners(message)) return;
  element.append(...deliveryFacts(message));
  whenReplyDrawn.run(row);
}

function paintUserBody(body: HTMLElement, content: string) {
  const { text, files } = splitAttachments(content);
  if (text) linesInto(body, text);
  if (files.length) body.appendChild(el('div', 'att-chips')).append(...files.map(fileChip));
}

function fileChip({ kind, name, text }: AttachedFile) {
  const chip = el('details', 'att-chip');
  chip.appendChild(el('summary')).append(iconEl(kind, 13), el('bdi', '', name));
  chip.appendChild(el('div', 'att-text', text)).dir = 'auto';
  return chip;
}
