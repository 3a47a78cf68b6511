/**
 * Finds tables and databases in which an agent has given the same new numbers to entries: to customers, for example,
 * and in the orders that name the customers by their numbers. If only one of the files went back, the orders would
 * belong to other customers.
 */
import { withinReach, type TwoVersions } from '../foundation/file-pieces.ts';
import { inTurns } from '../foundation/in-turns.ts';
import { isDatabase } from './databases.ts';
import { changedLines, fieldsOf } from './only-copies.ts';

const TABLE = /\.(csv|tsv|tab|txt|json)$/i;
const NUMBER = /^\S*\d\S*$/;

/** The lines of a table that differ between its versions, as lists of fields. */
interface Table {
  gone: string[][];
  come: string[][];
  /** Maps the new numbers of entries to those that the same entries had before. */
  numbers: Map<string, Set<string>>;
}

/** A restore or undo would take back the files `taken`. Returns those numbered anew together with one of `staying`. */
export async function numberedWith<File extends TwoVersions>(
  taken: File[],
  staying: TwoVersions[],
): Promise<File[]> {
  const others = taken.some(({ saved }) => saved) ? await tablesAmong(staying) : [];
  const found: File[] = [];
  for (const { file, ...table } of others.length ? await tablesAmong(taken) : [])
    for (const other of others)
      if ((await hasNumbersOf(table, other)) || (await hasNumbersOf(other, table))) {
        found.push(file);
        break;
      }
  return found;
}

async function tablesAmong<File extends TwoVersions>(files: File[]): Promise<(Table & { file: File })[]> {
  const tables: (Table & { file: File })[] = [];
  for (const file of (await withinReach(files.filter(({ saved }) => saved))).near) {
    if (!TABLE.test(file.present) && !(await isDatabase(file.present))) continue;
    const lines = await changedLines(file);
    const [gone, come] = [await fieldsIn(lines.gone), await fieldsIn(lines.come)];
    if (gone.length && come.length) tables.push({ file, gone, come, numbers: await newNumbers(gone, come) });
  }
  return tables;
}

async function fieldsIn(lines: string[]): Promise<string[][]> {
  const found: string[][] = [];
  await inTurns(lines, (line) => found.push(fieldsOf(line)));
  return found;
}

/**
 * An entry's number is the first field of its line. Only numbers count that belonged to another entry before: others,
 * such as a date that is written in another way, don't lead to a wrong entry. Amounts can be the same in several lines.
 */
async function newNumbers(gone: string[][], come: string[][]): Promise<Table['numbers']> {
  const numbers: Table['numbers'] = new Map();
  const before = new Map<string, Set<string>>();
  const [uses, usesNow] = [new Map<string, number>(), new Map<string, number>()];
  await inTurns(gone, ([number = '', ...entry]) => {
    uses.set(number, (uses.get(number) ?? 0) + 1);
    if (entry.length) before.set(lineOf(entry), (before.get(lineOf(entry)) ?? new Set()).add(number));
  });
  await inTurns(come, ([number = '']) => usesNow.set(number, (usesNow.get(number) ?? 0) + 1));
  await inTurns(come, ([number = '', ...entry]) => {
    const old = before.get(lineOf(entry));
    const isOfOne = uses.get(number) === 1 && usesNow.get(number) === 1;
    if (old && isOfOne && !old.has(number) && NUMBER.test(number)) numbers.set(number, old);
  });
  return numbers;
}

/** Whether lines of a table differ from their former versions only in having one of another table's new numbers. */
async function hasNumbersOf({ gone, come }: Table, { numbers }: Table): Promise<boolean> {
  if (!numbers.size) return false;
  const before = new Set<string>();
  await inTurns(gone, (fields) => before.add(lineOf(fields)));
  let has = false;
  await inTurns(come, (fields) => {
    for (const [index, field] of fields.entries())
      for (const old of numbers.get(field) ?? []) has ||= before.has(lineOf(fields.with(index, old)));
  });
  return has;
}

const lineOf = (fields: string[]) => fields.join('\t');
