// The request's own texts, whole, in blocks that scroll.
import type { ApprovalView } from '../../shared/records/approval.ts';
import { withUnseenSpelled } from '../../shared/unseen-marks.ts';
import { el } from '../shared/element.ts';
import { formatNumber } from '../words/figures.ts';
import { t, tf, type WordKey } from '../words/lookup.ts';
import { endsOfText } from './shown-text.ts';

/** Kinds whose subject is written for people. Every other one is a path, a command or an address. */
const proseSubjects = new Set(['clipboard_write', 'control_session']);

const detailCaptions: Partial<Record<string, WordKey>> = {
  write_file: 'perm_detail_content',
  agent_run: 'perm_detail_task',
  mcp_call: 'perm_detail_arguments',
  video_render: 'perm_detail_sources',
};

/** What is touched; for another AI program's work the full paths of its folders. */
export function subjectBlock({ kind, subject, real_place, run }: ApprovalView): HTMLElement | undefined {
  const text = run ? [run.folder, ...run.folders].join('\n') : subject;
  if (!text) return undefined;
  const block = textBlock(text, proseSubjects.has(kind) ? 'prose' : 'code');
  block.classList.add('ask-subject');
  if (real_place) block.append(...textBlock(real_place, 'code', 'perm_real_place').children);
  return block;
}

export function detailBlock({ kind, detail, change }: ApprovalView): HTMLElement | undefined {
  if (!detail || change) return undefined;
  const block = textBlock(detail, kind === 'agent_run' ? 'prose' : 'code', detailCaptions[kind]);
  block.classList.add('ask-detail');
  return block;
}

/** A frame around something that scrolls, also by the keyboard, under a line that says what and how long it is. */
export function scrollingBlock(content: HTMLElement, caption: HTMLElement[]): HTMLElement {
  const block = el('div', 'ask-block');
  if (caption.length) block.appendChild(el('div', 'ask-caption')).append(...caption);
  content.classList.add('ask-scroll');
  block.append(content);
  return block;
}

export function leftOutMark(characters: number): HTMLElement {
  return el('p', 'ask-left-out', () => tf('perm_left_out', { n: formatNumber(characters) }));
}

/** Left to right, so that folders with Hebrew or Arabic names follow each other as they do in the path. */
export function codeNodes(text: string): (Node | string)[] {
  const spelled = withUnseenSpelled(text);
  if (spelled.length > 4000) return [spelled];
  return spelled
    .split(/([\p{sc=Hebrew}\p{sc=Arabic}]+(?: [\p{sc=Hebrew}\p{sc=Arabic}]+)*)/u)
    .map((piece, at) => (at % 2 ? el('bdi', '', piece) : piece));
}

function textBlock(text: string, face: 'code' | 'prose', captionKey?: WordKey): HTMLElement {
  const piece = (part: string) => {
    const node = el('div', `ask-${face}`);
    node.dir = face === 'code' ? 'ltr' : 'auto';
    node.append(...(face === 'code' ? codeNodes(part) : [withUnseenSpelled(part)]));
    return node;
  };
  const { beginning, leftOut, end } = endsOfText(text);
  const content = el('div');
  content.append(piece(beginning));
  if (leftOut) content.append(leftOutMark(leftOut), piece(end));

  const caption = captionKey ? [el('span', '', () => t(captionKey))] : [];
  // The length tells that there is more below, also where blank lines push it out of sight.
  if (text.length > 240 || text.split('\n', 6).length > 5) {
    caption.push(el('span', 'ask-size', () => tf('perm_characters', { n: formatNumber(text.length) })));
  }
  return scrollingBlock(content, caption);
}
