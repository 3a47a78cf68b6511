/**
 * Finds out to which database a journal belongs. SQLite goes by the name alone: if an agent puts another database in
 * place, as with `mv`, and leaves the journal there, the next program to open the new database takes the old rows from
 * it. So the app notes with which database it has first seen a journal, and takes away those that are left beside
 * another one.
 */
import type { Stats } from 'node:fs';
import { join } from 'node:path';
import { lstat, rm } from '../foundation/exact-names.ts';
import { fileId, isOpenAnywhere } from '../foundation/programs-using-files.ts';
import { besideJournal, isDatabase, SHARED } from './databases.ts';
import type { SurveyedFile } from './folder-survey.ts';
import { heldFacts, isCopied, isElsewhere } from './held-files.ts';

export interface Journal {
  /** The result of `journalId`. */
  id: string;
  /** The `fileId` of the database to which it belongs. */
  database: string;
}

/** Maps the paths of journals in a folder to what is known of them. */
export type Journals = Map<string, Journal>;

/** The journals among the files, each with its database. A journal that is `known` keeps the database noted there. */
export async function journalsAmong(
  folder: string,
  files: SurveyedFile[],
  known: Journals = new Map(),
): Promise<Journals> {
  const found: Journals = new Map();
  for (const { rel } of files) {
    const place = besideJournal(join(folder, rel));
    if (!place || !(await isDatabase(place))) continue;
    const [journal, database] = [await look(join(folder, rel)), await look(place)];
    if (!journal || !database) continue;
    const [noted, id] = [known.get(rel), journalId(journal)];
    found.set(rel, noted?.id === id ? noted : { id, database: fileId(database) });
  }
  return found;
}

interface Place {
  folder: string;
  journals: Journals;
  /** The app's hard links to files that programs have open. */
  held: ReadonlyMap<string, string>;
}

/**
 * Deletes journals that lie beside another database than their own, but only if the app still has the old database with
 * its journal, since programs may go on using these. `earlierOf` returns a copy of a file from before the agent's
 * command, if there is one. While a command `isAtWork`, a journal stays unless its database was certainly deleted: the
 * command may put the database back.
 */
export async function dropOldJournals(
  { folder, journals, held }: Place,
  isAtWork: boolean,
  earlierOf: (rel: string) => Promise<string>,
) {
  for (const [rel, { id, database }] of journals) {
    const [beside, path] = [besideJournal(rel), join(folder, rel)];
    const place = join(folder, beside);
    const [journal, present] = [await look(path), await look(place)];
    if (!journal || journalId(journal) !== id || !present || fileId(present) === database) continue;
    const [second = '', earlier] = [held.get(beside), await earlierOf(beside)];
    const mayComeBack = isAtWork && (!second || (await isElsewhere(second)));
    if (mayComeBack || !(await isDatabase(place)) || (await isCopied(place, second, earlier))) continue;
    const own = second && (await heldFacts(second, rel.slice(beside.length)));
    const isOwn = own && fileId(own) === fileId(journal);
    // whether the app still has the journal's rows, by a hard link or in a copy of the old database. An index
    // (`SHARED`) needs no hard link, since programs make a missing one again
    const isKept = second ? isOwn || rel.endsWith(SHARED) : earlier;
    if (isKept && !(await isOpenAnywhere(place))) await rm(path, { force: true });
  }
}

const look = (path: string) => lstat(path).catch(() => undefined);

/** Includes when the journal was made: a later one may have the same number on the disk. */
const journalId = (file: Stats) => `${fileId(file)} ${file.birthtimeMs}`;
