// The request's own texts, each in a block that shows all of it. Any further text of a request is shown by `textBlock`
// too: elsewhere an agent could hide a part of it behind blanks or unseen marks.
import { factsOf } from '../../shared/action-kinds.ts';
import type { ApprovalCard, ApprovalView, LongText } from '../../shared/records/approval.ts';
import { el } from '../shared/element.ts';
import { qv2 } from '../shared/qv2.ts';
import { formatNumber } from '../words/figures.ts';
import { t, tf, type WordKey } from '../words/lookup.ts';
import { fittingText, readableNodes, type Draw, type Missing } from './shown-text.ts';

const rowsThatFit = { subject: 8, detail: 12 };

const detailCaptions: Partial<Record<string, WordKey>> = {
  write_file: 'perm_detail_content',
  agent_run: 'perm_detail_task',
  mcp_call: 'perm_detail_arguments',
  video_render: 'perm_detail_sources',
};

/** What is touched; for another AI program's work the full paths of its folders. */
export function subjectBlock(view: ApprovalView): HTMLElement | undefined {
  const { kind, subject, real_place, server, run } = view;
  const text = run ? [run.folder, ...run.folders].join('\n') : subject;
  if (!text) return undefined;
  const missing = run ? undefined : missingOf(view, 'subject');
  const face = !run && factsOf(kind)?.isProse ? 'prose' : 'code';
  const block = textBlock(text, face, undefined, 'subject', missing);
  block.classList.add('ask-subject');
  if (real_place) block.append(...textBlock(real_place, 'code', 'perm_real_place').children);
  if (server) block.append(...textBlock(server, 'code', 'perm_server').children);
  return block;
}

/** How a server starts that the owner doesn't know yet. */
export function startBlock({ starts }: ApprovalView): HTMLElement | undefined {
  return starts ? textBlock(starts, 'code', 'perm_starts') : undefined;
}

export function detailBlock(view: ApprovalView): HTMLElement | undefined {
  const { kind, detail, change, starts } = view;
  if (!detail || change) return undefined;
  const face = kind === 'agent_run' ? 'prose' : 'code';
  // how a server starts takes some of the room
  const place = starts ? 'subject' : 'detail';
  const block = textBlock(detail, face, detailCaptions[kind], place, missingOf(view, 'detail'));
  block.classList.add('ask-detail');
  return block;
}

function missingOf(view: ApprovalView & Partial<ApprovalCard>, name: LongText): Missing | undefined {
  const { id = '', unsent } = view;
  const middle = unsent?.[name];
  return middle && { ...middle, load: (from) => qv2.approvalText(id, name, from) };
}

/** A frame around something that scrolls, also by the keyboard, under a line that says what and how long it is. */
export function scrollingBlock(content: HTMLElement, caption: HTMLElement[]): HTMLElement {
  const block = el('div', 'ask-block');
  if (caption.length) block.appendChild(el('div', 'ask-caption')).append(...caption);
  content.classList.add('ask-scroll');
  block.append(content);
  return block;
}

/** A name or a pattern. */
export const codeNodes = (text: string) => readableNodes(text, drawCode);

/** Left to right, so that folders with Hebrew or Arabic names follow each other as they do in the path. */
export function drawCode(text: string): (Node | string)[] {
  if (text.length > 4000) return [text];
  return text
    .split(/([\p{sc=Hebrew}\p{sc=Arabic}]+(?: [\p{sc=Hebrew}\p{sc=Arabic}]+)*)/u)
    .map((piece, at) => (at % 2 ? el('bdi', '', piece) : piece));
}

const drawProse: Draw = (text) => [text];

export function textBlock(
  text: string,
  face: 'code' | 'prose',
  captionKey?: WordKey,
  place: keyof typeof rowsThatFit = 'subject',
  missing?: Missing,
): HTMLElement {
  const words = el('div', `ask-${face}`);
  words.dir = face === 'code' ? 'ltr' : 'auto';
  words.append(...fittingText(text, rowsThatFit[place], face === 'code' ? drawCode : drawProse, missing));
  const content = el('div');
  content.append(words);

  const caption = captionKey ? [el('span', '', () => t(captionKey))] : [];
  if (text.length > 240 || text.split('\n', 6).length > 5) {
    const length = text.length + (missing ? missing.to - missing.from : 0);
    caption.push(el('span', 'ask-size', () => tf('perm_characters', { n: formatNumber(length) })));
  }
  return scrollingBlock(content, caption);
}
