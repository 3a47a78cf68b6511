/**
 * Files that are useless without each other, such as those of a database server or a backup program. They are saved,
 * chosen and restored together or not at all, and only while no program writes to them. A set is identified by the
 * beginning that all its paths share.
 */
import { basename, dirname, join, sep } from 'node:path';
import { programsIn, writersBelow } from '../foundation/programs-using-files.ts';
import { besideJournal, isDatabase } from './databases.ts';

/**
 * Names of files that lie at the top of the own folder of a database, of the commits on a Subversion server, or of
 * Borg's or Duplicity's backups.
 */
const MARK =
  /^(PG_VERSION|ibdata1|fs-type|aria_log_control|WiredTiger|KEYREGISTRY|__db\.001|log\.0\d{9}|iam(glass|chert|honey)|integrity\.\d+|duplicity-full\..+|.+\.aof\.manifest)$/;
/** Names that other files have too. They only count if a path that matches `beside` is in the same folder. */
const COMMON_MARKS = [
  { mark: /^CURRENT$/, beside: /^MANIFEST-\d+$/ },
  { mark: /^segments_\w+$/, beside: /^_\w+\.\w+$/ },
  { mark: /^service\.properties$/, beside: /^seg0[/\\]/ },
  // Taskwarrior moves a task that is done from one of these files to another
  { mark: /^pending\.data$/, beside: /^undo\.data$/ },
];
/** Folders of Bazaar, Jujutsu, Pijul and Darcs. Git, Mercurial and Subversion are handled by other modules. */
const ARCHIVE = /^(.*[/\\])?(\.bzr|\.jj|\.pijul|_darcs)[/\\]/;
/**
 * Files among the backups of restic or rdiff-backup. As with other such programs, each backup uses data that earlier
 * ones have stored.
 */
const BACKUP = /^(.*[/\\])?((keys|snapshots)[/\\][\da-f]{64}$|rdiff-backup-data[/\\])/;
/**
 * The path of an e-mail or an index in Dovecot's own formats. Only the indexes tell which e-mails a mailbox has, and
 * one index may be for all mailboxes.
 */
const MAIL_STORE = /^(.*?[/\\])??mailboxes[/\\](.+[/\\])?dbox-Mails[/\\]/;
/** Endings of databases whose files lie side by side and differ only in the ending. */
const ONE_OF_SEVERAL = /\.(script|dbf|MYI|pag|dir|idx)$/i;
/**
 * The endings of all files that belong to such databases, or to maps, subtitles and dictionaries. A file with the same
 * name and any other ending, such as film.srt beside film.idx, is a document of its own.
 */
const PART_OF_SEVERAL =
  /^(script|properties|data|log|backup|lobs|tmp|dat|bak|lok|dbf|fpt|dbt|cdx|mdx|ndx|ntx|MYI|MYD|frm|sdi|pag|dir|idx|mbx|sh[px]|prj|cpg|qix|sb[nx]|sub|ifo|syn|dict(\.dz)?)(?![^\\/])/i;
/** Endings of a journal that lies beside its database. */
const JOURNAL = /(\.wal|-wal|-journal)$/;
/** Files in which a server saves its memory. It reads them only at its start, and overwrites them at any time. */
const COPIES_OF_MEMORY = [
  { file: /\.(rdb|aof)$/, program: /^(redis|valkey|keydb)/ },
  { file: /(^|[/\\])mosquitto\.db$/, program: /^mosquitto$/ },
];

/**
 * Like `fileSetOf`, but a mail store counts as one set too. For choosing and restoring files. When saved, a mail store
 * isn't one set, since an e-mail is of use without its index, and few stores would fit into a restore point as a whole.
 */
export const restoredTogether = (files: Iterable<string>) => fileSetOf(files, true);

/**
 * Returns a function that finds the set of files, useless without each other, to which a path belongs. It returns the
 * beginning that all paths of the set share. `files`: all known paths.
 */
export function fileSetOf(
  files: Iterable<string>,
  withMailStores = false,
): (rel: string) => string | undefined {
  const all = new Set(files);
  const sets = new Set<string>();
  const withJournal = new Set<string>();
  for (const rel of all) {
    const archive = ARCHIVE.exec(rel)?.[0];
    const other = BACKUP.exec(rel) ?? (withMailStores && MAIL_STORE.exec(rel));
    if (archive) sets.add(archive);
    else if (other) sets.add(other[1] ?? '');
    else if (isMark(rel, all)) sets.add(rel.slice(0, -basename(rel).length));
    else if (ONE_OF_SEVERAL.test(rel)) sets.add(rel.replace(ONE_OF_SEVERAL, '.'));
    else if (JOURNAL.test(rel) && all.has(rel.replace(JOURNAL, '')))
      withJournal.add(rel.replace(JOURNAL, ''));
  }
  if (!sets.size && !withJournal.size) return () => undefined;
  return (rel) => {
    if (sets.has('')) return '';
    for (let at = 1; at <= rel.length; at++) {
      const isEnd = rel[at - 1] === sep || (rel[at - 1] === '.' && PART_OF_SEVERAL.test(rel.slice(at)));
      if (isEnd && sets.has(rel.slice(0, at))) return rel.slice(0, at);
    }
    const database = rel.replace(JOURNAL, '');
    return withJournal.has(database) ? database : undefined;
  };
}

function isMark(rel: string, all: Iterable<string>): boolean {
  const name = basename(rel);
  const common = COMMON_MARKS.find(({ mark }) => mark.test(name));
  const folder = common ? rel.slice(0, -name.length) : '';
  for (const other of common ? all : [])
    if (other.startsWith(folder) && common?.beside.test(other.slice(folder.length))) return true;
  return MARK.test(name);
}

/** The path of the database to which a journal belongs by its name; empty for other files. */
export const databaseBeside = (rel: string) =>
  besideJournal(rel) || (JOURNAL.test(rel) ? rel.replace(JOURNAL, '') : '');

/**
 * Like `fileSetOf`, but for a file that is in no set returns its own path, and for a journal the path of its database.
 */
export function pieceOf(files: string[]): (rel: string) => string {
  const all = new Set(files);
  const belongsTo = fileSetOf(files);
  return (rel) => belongsTo(rel) ?? (all.has(besideJournal(rel)) ? besideJournal(rel) : rel);
}

/** The names shown to the owner. If a set of files has a folder of its own, the folder is named. `known`: all files. */
export function namesOfFileSets(files: string[], known = files): string[] {
  const belongsTo = fileSetOf(known);
  const nameOf = (rel: string) => {
    const fileSet = belongsTo(rel);
    if (fileSet === '') return '.';
    return fileSet?.endsWith(sep) ? fileSet.slice(0, -sep.length) : rel;
  };
  return [...new Set(files.map(nameOf))];
}

/** Finds the programs that would overwrite restored files, listed by file. `copyOf` returns a file's saved copy. */
export async function writersOfFileSets(
  folder: string,
  rels: string[],
  known: Iterable<string>,
  copyOf: (rel: string) => string,
) {
  const belongsTo = restoredTogether([...known, ...rels]);
  const writers = new Map<string, string[]>();
  const bySet = new Map<string, Promise<string[]>>();
  for (const rel of rels) {
    const fileSet = belongsTo(rel);
    if (fileSet !== undefined && !bySet.has(fileSet)) {
      const isOne = await isDatabase(copyOf(fileSet)); // SQLite's databases can be restored even while in use
      bySet.set(fileSet, isOne ? Promise.resolve([]) : writersBelow(join(folder, sep) + fileSet));
    }
    const programs = fileSet === undefined ? await keepersOf(folder, rel) : await bySet.get(fileSet)!;
    if (programs.length) writers.set(rel, programs);
  }
  return writers;
}

async function keepersOf(folder: string, rel: string): Promise<string[]> {
  const copy = COPIES_OF_MEMORY.find(({ file }) => file.test(rel));
  if (!copy) return [];
  const programs = await programsIn(dirname(join(folder, rel)));
  return programs.filter((program) => copy.program.test(program));
}
