// The changed lines of one file. Pressing a line's number opens a remark on it.
import { cut } from '../../../../shared/cut.ts';
import type { DiffLine } from '../../../../shared/line-diff.ts';
import type { WorkChange, WorkDifference } from '../../../../shared/records/work.ts';
import { withUnseenSpelled } from '../../../../shared/unseen-marks.ts';
import { ownDirection } from '../../../controls/row-parts.ts';
import { walkByArrows } from '../../../shared/arrow-keys.ts';
import { button, el } from '../../../shared/element.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { editRemark, keptRemark } from './line-remarks.ts';
import { writtenLtr } from './work-words.ts';

const looks = { ' ': ['', ''], '+': [' add', '+'], '-': [' del', '−'] } as const;
const longestQuote = 200;
const rowsInAGroup = 100;

export function fileLines(file: WorkChange, difference: WorkDifference | null): HTMLElement {
  if (difference?.binary) return note('work_binary');
  if (!difference || difference.unknown) return note('work_no_before');
  if (!difference.hunks.length)
    return note(difference.status === 'changed' ? 'work_no_lines_changed' : 'work_no_lines');

  const drawn = el('div', 'wd-lines');
  drawn.dataset.tipsAbove = ''; // tooltips open above, because the box for a remark opens below the line
  let highest = 0;
  for (const [at, { new_start, old_start, lines }] of difference.hunks.entries()) {
    if (at || (new_start || old_start) > 1) drawn.append(el('div', 'wd-gap', '⋯'));
    // groups out of sight aren't laid out, so that thousands of lines appear at once
    for (let from = 0; from < lines.length; from += rowsInAGroup) {
      const group = drawn.appendChild(el('div', 'wd-group'));
      group.append(...lines.slice(from, from + rowsInAGroup).flatMap((line) => lineRow(file, line)));
      group.style.setProperty('--rows', String(group.childElementCount));
    }
    highest = lines.reduce((most, { o = 0, n = 0 }) => Math.max(most, o, n), highest);
  }
  if (difference.cut) drawn.append(note('work_cut'));
  drawn.style.setProperty('--digits', String(String(highest).length));
  // the Tab key stops only once in each file; the arrow keys move between its lines
  drawn.querySelector('.wd-num')?.removeAttribute('tabindex');
  walkByArrows(drawn, '.wd-num');
  return drawn;
}

const note = (key: WordKey) => el('p', 'wd-note', () => t(key));

/** The row of a line, followed by its remark if there is one. */
function lineRow({ path, name }: WorkChange, { t: side, text, o, n }: DiffLine): HTMLElement[] {
  const line = { path, name, side, line: n ?? o ?? 0, text: cut(text.trim(), longestQuote) };
  const [look, sign] = looks[side];
  const row = writtenLtr(el('div', `wd-line${look}`));
  const number = button('wd-num', String(line.line), () => editRemark(row, line));
  number.tabIndex = -1;
  row.append(
    localize(number, () => t('work_remark_add'), 'tip'),
    el('span', 'wd-sign', sign),
    ownDirection('wd-text', withUnseenSpelled(text) || ' '),
  );
  return [row, ...keptRemark(row, line)];
}
