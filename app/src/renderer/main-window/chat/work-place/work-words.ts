// Texts about changed files and commands, for the chips under the composer's text and for the side panes.
import type { WorkChanges } from '../../../../shared/records/work.ts';
import { el } from '../../../shared/element.ts';
import { tf, type WordKey } from '../../../words/lookup.ts';

/** The name if there is only a single thing, else the number of things. */
export function oneOrMany(names: string[], many: WordKey): string {
  return names.length === 1 ? names.join() : tf(many, { n: names.length });
}

export const changedFilesWords = ({ files }: WorkChanges) =>
  oneOrMany(
    files.map(({ name }) => name),
    'work_changes_count',
  );

export function lineCounts({ added, removed }: { added: number; removed: number }): HTMLElement {
  const counts = writtenLtr(el('span', 'work-counts'));
  if (added) counts.append(el('span', 'add', `+${added}`));
  if (removed) counts.append(el('span', 'del', `−${removed}`));
  return counts;
}

/**
 * A path in which each name keeps its own direction. Otherwise a path of Hebrew names would begin on the right, where the
 * file's name is expected.
 */
export function pathInParts(path: string): HTMLElement {
  const made = writtenLtr(el('bdi'));
  made.append(...path.split(/([\\/])/).map((part) => (/^[\\/]$/.test(part) ? part : el('bdi', '', part))));
  return made;
}

/** Paths, commands and addresses are written from left to right in every language. */
export const writtenLtr = <Made extends HTMLElement>(made: Made): Made => Object.assign(made, { dir: 'ltr' });
