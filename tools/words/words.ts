/** The command line of `npm run words`. */
import { readFileSync } from 'node:fs';
import { root } from '../run.mjs';
import { familiesOf, languages, statesOf } from './families.ts';
import { sheetFor, takeBack } from './sheet.ts';
import { faultsOf } from './word-check.ts';

const usage = `npm run words                          what is missing and stale
npm run words out <family> <language>  the texts to translate
npm run words in <family> <language> [file]   takes the translations back
npm run words read <family> <language> every text with its translation, for a second reader
npm run words check                    what is wrong in any family
"window" names all families of the window at once, "all" every family.`;

export function words([command, ...rest]: string[]): number {
  try {
    if (!command) return print(overview());
    if (command === 'check') return complain(faultsOf(root));
    const [selector = '', language = '', file = 0] = rest;
    if (!['out', 'in', 'read'].includes(command) || !languages.includes(language)) return complain([usage]);
    if (command !== 'in') return print(sheetFor(root, selector, language, command === 'read'));
    const { bad, added, changed } = takeBack(root, selector, language, readFileSync(file, 'utf8'));
    if (bad.length) return complain([...bad, `Nothing was written: ${bad.length} bad lines.`]);
    return print([`${language}: ${added} new, ${changed} changed`]);
  } catch (failure) {
    return complain([failure instanceof Error ? failure.message : String(failure)]);
  }
}

/**
 * A table with a row for each family (the texts of one folder) and a column for each language. "12": 12 texts are
 * missing; "12+3": 3 more are stale; "·": none.
 */
function overview(): string[] {
  const rows = familiesOf(root).map((family) => ({
    name: family.name,
    size: Object.keys(family.english).length,
    counts: languages.map((language) => {
      const states = [...statesOf(root, family, language).values()];
      return [
        states.filter((one) => one === 'missing').length,
        states.filter((one) => one === 'stale').length,
      ];
    }),
  }));
  const sums = languages.map((_, at) =>
    [0, 1].map((which) => rows.reduce((sum, { counts }) => sum + (counts[at]?.[which] ?? 0), 0)),
  );
  const total = { name: 'all', size: rows.reduce((sum, { size }) => sum + size, 0), counts: sums };
  const widest = Math.max(...rows.map(({ name }) => name.length));
  const cell = ([missing = 0, stale = 0]: number[]) =>
    stale ? `${missing}+${stale}` : missing ? String(missing) : '·';
  const line = (name: string, size: string, cells: string[]) =>
    [name.padEnd(widest), size.padStart(5), ...cells.map((one) => one.padStart(7))].join(' ');
  return [
    line('missing + stale', 'texts', languages),
    ...[...rows, total].map(({ name, size, counts }) => line(name, String(size), counts.map(cell))),
  ];
}

function print(lines: string[]) {
  console.log(lines.join('\n'));
  return 0;
}

function complain(lines: string[]) {
  if (lines.length) console.error(lines.join('\n'));
  return lines.length ? 1 : 0;
}
