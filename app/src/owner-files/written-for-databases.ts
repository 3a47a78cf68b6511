/**
 * Finds the pages and programs that an agent has changed to fit a database: with a renamed column, or with prices in
 * another unit. If only these files went back, a shop would show wrong prices, or could take no more orders.
 */
import { stat } from '../foundation/exact-names.ts';
import { withinReach, type TwoVersions } from '../foundation/file-pieces.ts';
import { wordsOf } from './alike-lines.ts';
import { LARGEST_BACKUP } from './backups.ts';
import { differingColumns, isDatabase, withScratch } from './databases.ts';
import { changedLines } from './only-copies.ts';
import { kindOf } from './packed-content.ts';
import { laterCopy, pointHolding } from './point-store.ts';

/**
 * A restore or undo would take back the files `taken`, but not the files `staying`. Returns those of `taken` of which a
 * changed line names a column that differs in a database that stays.
 */
export async function writtenFor<File extends TwoVersions>(
  taken: File[],
  staying: TwoVersions[],
): Promise<File[]> {
  const columns: string[] = [];
  for (const file of taken.length ? staying : []) columns.push(...(await columnsOf(file)));
  const found: File[] = [];
  for (const file of columns.length ? (await withinReach(taken)).near : []) {
    if (!file.saved || (await kindOf(file.present)) !== 'text') continue;
    const { gone, come } = await changedLines(file);
    const words = [...gone, ...come].map(wordsOf);
    if (words.some((line) => columns.some((name) => line.has(name)))) found.push(file);
  }
  return found;
}

async function columnsOf({ present, saved }: TwoVersions): Promise<string[]> {
  if (!(await isDatabase(present)) || !(await isDatabase(saved))) return [];
  const point = await pointHolding(saved);
  if (point) return differingColumns({ present, saved }, laterCopy(point.id));
  if ((await stat(present)).size > LARGEST_BACKUP) return [];
  return withScratch((scratch) => differingColumns({ present, saved }, scratch));
}
