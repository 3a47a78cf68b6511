/**
 * Some files say something only together, such as those of a database server, and only as long as no program writes one of
 * them. So they are saved, chosen and put back all or none. Such a whole is known by what all its paths begin with.
 */
import { basename, dirname, join, sep } from 'node:path';
import { programsIn, writersBelow } from '../foundation/programs-there.ts';
import { besideJournal } from './databases.ts';

/** What lies at the top of a database's own folder, and hardly anywhere else. */
const MARK =
  /^(PG_VERSION|ibdata1|aria_log_control|WiredTiger|CURRENT|service\.properties|__db\.001|log\.\d{10}|segments_\w+|iam(glass|chert|honey)|.+\.aof\.manifest)$/;
/** Where those keep all versions of a project that go about it without `.git` and its like. */
const ARCHIVE = /^(.*[/\\])?(\.bzr|\.jj|\.pijul|_darcs)[/\\]/;
/** Of a database whose files lie side by side and differ in their endings only. */
const ONE_OF_SEVERAL = /\.(script|dbf|MYI|pag)$/i;
/** The copy of what a server has in memory. It reads that only when it starts, and writes it anew whenever it likes. */
const COPY_OF_MEMORY = { file: /\.(rdb|aof)$/, program: /^(redis|valkey|keydb)/ };

/** Answers the whole to which a path belongs, undefined for all others. `files` are all that are known. */
export function wholeOf(files: Iterable<string>): (rel: string) => string | undefined {
  const wholes = new Set<string>();
  for (const rel of files) {
    const archive = ARCHIVE.exec(rel)?.[0];
    if (archive) wholes.add(archive);
    else if (MARK.test(basename(rel))) wholes.add(rel.slice(0, -basename(rel).length));
    else if (ONE_OF_SEVERAL.test(rel)) wholes.add(rel.replace(ONE_OF_SEVERAL, '.'));
  }
  if (!wholes.size) return () => undefined;
  return (rel) => {
    if (wholes.has('')) return '';
    for (let at = 1; at <= rel.length; at++) {
      const isEnd = rel[at - 1] === sep || rel[at - 1] === '.';
      if (isEnd && wholes.has(rel.slice(0, at))) return rel.slice(0, at);
    }
    return undefined;
  };
}

/** The same, where also a file alone is one, and a database with its journals. */
export function pieceOf(files: string[]): (rel: string) => string {
  const all = new Set(files);
  const belongsTo = wholeOf(files);
  return (rel) => belongsTo(rel) ?? (all.has(besideJournal(rel)) ? besideJournal(rel) : rel);
}

/** How the owner is told of files: a whole in a folder of its own is called by that. `known` are those beside them. */
export function asWholes(files: string[], known = files): string[] {
  const belongsTo = wholeOf(known);
  const nameOf = (rel: string) => {
    const whole = belongsTo(rel);
    if (whole === '') return '.';
    return whole?.endsWith(sep) ? whole.slice(0, -sep.length) : rel;
  };
  return [...new Set(files.map(nameOf))];
}

/** The programs that would write over such files, by the paths of those of `rels` that one has. */
export async function writersOfWholes(folder: string, rels: string[], known: Iterable<string>) {
  const belongsTo = wholeOf([...known, ...rels]);
  const writers = new Map<string, string[]>();
  const byWhole = new Map<string, Promise<string[]>>();
  for (const rel of rels) {
    const whole = belongsTo(rel);
    if (whole !== undefined && !byWhole.has(whole))
      byWhole.set(whole, writersBelow(join(folder, sep) + whole));
    const programs = whole === undefined ? await keepersOf(folder, rel) : await byWhole.get(whole)!;
    if (programs.length) writers.set(rel, programs);
  }
  return writers;
}

async function keepersOf(folder: string, rel: string): Promise<string[]> {
  if (!COPY_OF_MEMORY.file.test(rel)) return [];
  const programs = await programsIn(dirname(join(folder, rel)));
  return programs.filter((program) => COPY_OF_MEMORY.program.test(program));
}
