// The texts of a request, each in a block that can show all of it. Use `textBlock` for any text of a request: elsewhere
// an agent could hide a part behind blanks or unseen characters.
import { factsOf } from '../../shared/action-kinds.ts';
import type { ApprovalCard, ApprovalView, LongText } from '../../shared/records/approval.ts';
import { el } from '../shared/element.ts';
import { qv2 } from '../shared/qv2.ts';
import { formatNumber } from '../words/figures.ts';
import { t, tf, type WordKey } from '../words/lookup.ts';
import { fittingText, readableNodes, type Draw, type Missing } from './shown-text.ts';

const rowsThatFit = { subject: 8, detail: 12 };

/** What the action touches. For a run of another AI program: the full paths of its folders. */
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

/** The command line that starts an MCP server. Shown if the owner hasn't approved this command line before. */
export function startBlock({ starts }: ApprovalView): HTMLElement | undefined {
  return starts ? textBlock(starts, 'code', 'perm_starts') : undefined;
}

export function detailBlock(view: ApprovalView): HTMLElement | undefined {
  const { kind, detail, change, starts } = view;
  if (!detail || change) return undefined;
  const face = kind === 'agent_run' ? 'prose' : 'code';
  // if there is a `startBlock` beside the detail, the detail gets fewer rows
  const place = starts ? 'subject' : 'detail';
  const block = textBlock(detail, face, factsOf(kind)?.detail, place, missingOf(view, 'detail'));
  block.classList.add('ask-detail');
  return block;
}

function missingOf(view: ApprovalView & Partial<ApprovalCard>, name: LongText): Missing | undefined {
  const { id = '', unsent } = view;
  const middle = unsent?.[name];
  return middle && { ...middle, load: (from) => qv2.approvalText(id, name, from) };
}

/** A frame around scrolling content, with a caption that says what the content is and how long. */
export function scrollingBlock(content: HTMLElement, caption: HTMLElement[]): HTMLElement {
  const block = el('div', 'ask-block');
  if (caption.length) block.appendChild(el('div', 'ask-caption')).append(...caption);
  content.classList.add('ask-scroll');
  block.append(content);
  return block;
}

/** A name or a pattern in the code font. */
export const codeNodes = (text: string) => readableNodes(text, drawCode);

/** Keeps Hebrew and Arabic names in a path from changing the order of its folders. */
function drawCode(text: string): (Node | string)[] {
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
