/**
 * Finds the pages, programs and settings that an agent has changed to fit a database, a list or each other: the prices
 * are in another unit now, for example, or a function has another name. If only some of these files went back, a shop
 * would show wrong prices, or could take no more orders.
 */
import { basename } from 'node:path';
import { onDisk, stat } from '../foundation/exact-names.ts';
import { withinReach, type TwoVersions } from '../foundation/file-pieces.ts';
import { inTurns } from '../foundation/in-turns.ts';
import { wordsOf } from './alike-lines.ts';
import { LARGEST_BACKUP } from './backups.ts';
import { differingColumns, isDatabase, withScratch } from './databases.ts';
import { finderOf } from './find-texts.ts';
import { changedLines } from './only-copies.ts';
import { kindOf } from './packed-content.ts';
import { laterCopy, pointHolding } from './point-store.ts';

const LIST = /\.(csv|tsv|json)$/i;
/** Pages lead to lists, but don't depend on what these contain. */
const PAGE = /\.(html?|css|md|txt|svg|xml)$/i;
/** How programs define a function. */
const DEFINED = /\b(?:function|def|func|fn|sub|class) +([\w\x80-\xff]+)/g;

/** A text whose versions differ. */
interface Text<File> {
  file: File;
  /** The words of the lines that only the saved version has, and the functions that only this version defines. */
  gone: Set<string>;
  functionsGone: string[];
  /** The same for the present version. */
  come: Set<string>;
  functionsCome: string[];
}

/**
 * A restore or undo would take back the files `taken`, but not the files `staying`. Returns those of `taken` that only
 * fit the present versions of files that stay.
 */
export async function writtenToFit<File extends TwoVersions>(
  taken: File[],
  staying: TwoVersions[],
): Promise<File[]> {
  const replaced = taken.filter(({ saved }) => saved);
  const others = replaced.length ? staying.filter(({ saved }) => saved) : [];
  const columns: string[] = [];
  for (const file of others) columns.push(...(await columnsOf(file)));
  const lists: string[] = [];
  for (const { present, saved } of others)
    if (LIST.test(present) && (await isRewritten({ present, saved })))
      lists.push(Buffer.from(onDisk(basename(present))).toString('latin1'));
  const stay: Text<TwoVersions>[] = await textsAmong(others);
  if (!columns.length && !lists.length && !stay.length) return [];

  const findLists = finderOf(lists);
  // a setting may be named after the list that it is about: "prices_include_vat"
  const subjects = new Set(lists.map((name) => name.replace(LIST, '')));
  const isAbout = (word: string) => subjects.has(word.split('_', 1)[0]!);
  const left = new Set(await textsAmong(replaced));
  const needed: File[] = [];
  function keep(text: Text<File>) {
    left.delete(text);
    needed.push(text.file);
    stay.push(text);
  }
  for (const text of left) {
    const { file, gone, come } = text;
    const namesColumn = columns.some((name) => gone.has(name) || come.has(name));
    const isPage = PAGE.test(file.present);
    const usesList = !isPage && ([...come].some(isAbout) || (await findLists(file.present)).size > 0);
    if (namesColumn || usesList) keep(text);
  }
  // `stay` grows during the loop
  for (const other of stay)
    for (const text of left) {
      const isCalled = text.functionsCome.some((name) => other.come.has(name));
      if (isCalled || other.functionsGone.some((name) => text.gone.has(name))) keep(text);
    }
  return needed;
}

async function textsAmong<File extends TwoVersions>(files: File[]): Promise<Text<File>[]> {
  const texts: Text<File>[] = [];
  for (const file of (await withinReach(files)).near) {
    if ((await kindOf(file.present)) !== 'text') continue;
    const { gone, come } = await changedLines(file);
    const isProgram = !PAGE.test(file.present) && !LIST.test(file.present);
    const [had, has] = [gone, come].map((lines) => functionsIn(isProgram ? lines : [])) as [
      Set<string>,
      Set<string>,
    ];
    texts.push({
      file,
      gone: await wordsIn(gone),
      functionsGone: [...had].filter((name) => !has.has(name)),
      come: await wordsIn(come),
      functionsCome: [...has].filter((name) => !had.has(name)),
    });
  }
  return texts;
}

async function wordsIn(lines: string[]): Promise<Set<string>> {
  const words = new Set<string>();
  await inTurns(lines, (line) => wordsOf(line).forEach((word) => words.add(word)));
  return words;
}

const functionsIn = (lines: string[]) =>
  new Set(lines.flatMap((line) => [...line.matchAll(DEFINED)].map(([, name = '']) => name)));

/** Whether most lines of a list have changed: a column was added, for example, or all prices are in another unit. */
async function isRewritten(file: TwoVersions): Promise<boolean> {
  const all = (await changedLines({ present: '', saved: file.saved })).gone.length;
  const { gone } = await changedLines(file);
  return gone.length > 1 && gone.length * 2 > all;
}

/** The columns that differ between two versions of a database: see `differingColumns`. */
async function columnsOf({ present, saved }: TwoVersions): Promise<string[]> {
  if (!(await isDatabase(present)) || !(await isDatabase(saved))) return [];
  const point = await pointHolding(saved);
  if (point) return differingColumns({ present, saved }, laterCopy(point.id));
  if ((await stat(present)).size > LARGEST_BACKUP) return [];
  return withScratch((scratch) => differingColumns({ present, saved }, scratch));
}
