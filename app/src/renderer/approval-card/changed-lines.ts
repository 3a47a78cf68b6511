// What an edit would change in a file, line by line.
import type { DiffLine, LineDiff } from '../../shared/line-diff.ts';
import { withUnseenSpelled } from '../../shared/unseen-marks.ts';
import { el } from '../shared/element.ts';
import { t } from '../words/lookup.ts';
import { endsOfLines } from './shown-text.ts';
import { leftOutMark, scrollingBlock } from './text-blocks.ts';

type Row = DiffLine | { t: 'gap'; text: string; o?: never; n?: never };

const looks = { ' ': 'same', '+': 'added', '-': 'removed', gap: 'gap' };
const rowsInAGroup = 100;

export function changedLines({ added, removed, hunks }: LineDiff): HTMLElement {
  if (!hunks.length) return el('p', 'ask-note', () => t('perm_change_none'));

  const rows = hunks.flatMap(({ lines }, at): Row[] => (at ? [{ t: 'gap', text: '⋯' }, ...lines] : lines));
  const { beginning, leftOut, end } = endsOfLines(rows);
  const content = el('div');
  content.append(...groupsOf(beginning));
  if (leftOut) content.append(leftOutMark(leftOut), ...groupsOf(end));
  const highest = rows.reduce((most, { o = 0, n = 0 }) => Math.max(most, o, n), 0);
  content.style.setProperty('--digits', String(String(highest).length));

  const counts = el('span', 'ask-size');
  counts.dir = 'ltr';
  counts.append(el('span', 'added', `+${added}`), ' ', el('span', 'removed', `−${removed}`));
  const block = scrollingBlock(content, [el('span', '', () => t('perm_detail_change')), counts]);
  block.classList.add('ask-change');
  return block;
}

/** Groups that are out of sight are not laid out, so thousands of lines appear at once. */
function groupsOf(rows: Row[]): HTMLElement[] {
  return Array.from({ length: Math.ceil(rows.length / rowsInAGroup) }, (_, at) => {
    const group = el('div', 'ask-lines');
    group.dir = 'ltr';
    group.append(...rows.slice(at * rowsInAGroup, (at + 1) * rowsInAGroup).map(drawRow));
    group.style.setProperty('--rows', String(group.childElementCount));
    return group;
  });
}

function drawRow({ t: mark, text, o, n }: Row): HTMLElement {
  const row = el('div', `ask-line ${looks[mark]}`);
  row.dataset.number = String(n ?? o ?? '');
  row.appendChild(el('span', '', withUnseenSpelled(text))).dir = 'auto';
  return row;
}
