/**
 * A database server keeps a folder of its own, in which the files say something only together, and only as long as the
 * server doesn't write there. So they are saved, chosen and put back all or none.
 */
import { basename, dirname, join, sep } from 'node:path';
import { programsIn, writersBelow } from '../foundation/programs-there.ts';

/** What lies at the top of such a folder, and hardly anywhere else. */
const MARK = /^(PG_VERSION|ibdata1|aria_log_control|WiredTiger|CURRENT)$/;
/** The copy of what a server has in memory, which it writes anew whenever it likes. */
const COPY_OF_MEMORY = { file: 'dump.rdb', program: /^(redis|valkey)/ };

/** Answers the folder to which a path belongs, undefined for all others. `files` are all that are known. */
export function serverFolderOf(files: Iterable<string>): (rel: string) => string | undefined {
  const tops = new Set<string>();
  for (const rel of files) if (MARK.test(basename(rel))) tops.add(asFolder(dirname(rel)));
  if (!tops.size) return () => undefined;
  return (rel) => {
    if (tops.has('')) return '';
    const names = rel.split(sep);
    for (let at = 1; at < names.length; at++) {
      const folder = names.slice(0, at).join(sep);
      if (tops.has(folder)) return folder;
    }
    return undefined;
  };
}

/** The servers that would write over such files, by the paths of those of `rels` that one has. */
export async function serversOf(folder: string, rels: string[], known: Iterable<string>) {
  const folderOf = serverFolderOf(known);
  const servers = new Map<string, string[]>();
  const byFolder = new Map<string, Promise<string[]>>();
  for (const rel of rels) {
    const top = folderOf(rel);
    if (top !== undefined && !byFolder.has(top)) byFolder.set(top, writersBelow(join(folder, top)));
    const programs = top === undefined ? await keepersOf(folder, rel) : await byFolder.get(top)!;
    if (programs.length) servers.set(rel, programs);
  }
  return servers;
}

async function keepersOf(folder: string, rel: string): Promise<string[]> {
  if (basename(rel) !== COPY_OF_MEMORY.file) return [];
  const programs = await programsIn(dirname(join(folder, rel)));
  return programs.filter((program) => COPY_OF_MEMORY.program.test(program));
}

const asFolder = (rel: string) => (rel === '.' ? '' : rel);
