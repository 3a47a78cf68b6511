// What an edit would change in a file, line by line.
import type { ChangedFile } from '../../shared/records/approval.ts';
import type { DiffLine, LineDiff } from '../../shared/line-diff.ts';
import { el } from '../shared/element.ts';
import { t } from '../words/lookup.ts';
import { charactersInARow, fittingText, restButton } from './shown-text.ts';
import { scrollingBlock, textBlock } from './text-blocks.ts';

type Row = DiffLine | { t: 'gap'; text: string; o?: never; n?: never };

const looks = { ' ': 'same', '+': 'added', '-': 'removed', gap: 'gap' };
const rowsInAGroup = 100;
const rowsThatFit = 12;
const rowsAtOnce = 5000;
/** The most rows of the card that one line of the file takes at first: a single line may hold a whole program. */
const rowsOfALine = 4;

export function changedLines({ added, removed, hunks }: LineDiff): HTMLElement {
  if (!hunks.length) return el('p', 'ask-note', () => t('perm_change_none'));

  const rows = hunks.flatMap(({ lines }, at): Row[] => (at ? [{ t: 'gap', text: '⋯' }, ...lines] : lines));
  const content = el('div');
  content.append(...fittingRows(withBlankLinesFolded(rows)));
  const highest = rows.reduce((most, { o = 0, n = 0 }) => Math.max(most, o, n), 0);
  content.style.setProperty('--digits', String(String(highest).length));

  const counts = el('span', 'ask-size');
  counts.dir = 'ltr';
  counts.append(el('span', 'added', `+${added}`), ' ', el('span', 'removed', `−${removed}`));
  const block = scrollingBlock(content, [el('span', '', () => t('perm_detail_change')), counts]);
  block.classList.add('ask-change');
  return block;
}

/** A file that the command uses and that changed while an earlier card for this command waited for the owner. */
export function changedFile({ path, change }: ChangedFile): HTMLElement[] {
  const name = textBlock(path, 'code', 'perm_changed_since');
  return change ? [name, changedLines(change)] : [name];
}

/**
 * Shows the rows. If there are too many, it shows the first and last ones and a button for the rest, as `fittingText`
 * does for a text.
 */
function fittingRows(rows: Row[]): HTMLElement[] {
  if (countOfFitting(rows, rowsThatFit) === rows.length) return groupsOf(rows);
  const half = rowsThatFit / 2 - 1;
  const from = countOfFitting(rows, half);
  const to = Math.max(from, rows.length - countOfFitting(rows.toReversed(), half));
  const more = (left: Row[]): HTMLElement =>
    restButton(left.length, 'perm_show_rest_lines', () => [
      ...groupsOf(left.slice(0, rowsAtOnce)),
      ...(left.length > rowsAtOnce ? [more(left.slice(rowsAtOnce))] : []),
    ]);
  return [...groupsOf(rows.slice(0, from)), more(rows.slice(from, to)), ...groupsOf(rows.slice(to))];
}

/** How many of the first lines fit into `most` rows. A long line takes several rows. */
function countOfFitting(rows: Row[], most: number): number {
  let taken = 0;
  const tooMany = rows.findIndex(({ text }) => {
    taken += Math.min(rowsOfALine, Math.ceil(text.length / charactersInARow) || 1);
    return taken > most;
  });
  return tooMany < 0 ? rows.length : Math.max(1, tooMany);
}

/** Merges blank lines that were all added or all removed into one row, in which `fittingText` shows their number. */
function withBlankLinesFolded(rows: Row[]): Row[] {
  const folded: Row[] = [];
  let before: Row | undefined;
  for (const row of rows) {
    const isBlank = !row.text.trim();
    const last = folded.at(-1);
    // `fittingText` counts the line ends to show the number of blank lines
    const text = isBlank ? `${row.text}\n` : row.text;
    const goesOn = last && isBlank && before?.t === row.t && !before.text.trim();
    if (goesOn) folded[folded.length - 1] = { ...last, text: last.text + text };
    else folded.push({ ...row, text });
    before = row;
  }
  return folded;
}

/** Draws the rows in groups. The browser skips the layout of those out of sight, so thousands appear at once. */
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
  const words = row.appendChild(el('span'));
  words.dir = 'auto';
  words.append(...fittingText(text, rowsOfALine, (part) => [part]));
  return row;
}
