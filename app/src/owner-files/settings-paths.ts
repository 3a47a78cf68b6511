/**
 * Finds what settings and programs name outside their own folder. A shop's database often lies beside its program, so
 * that no update overwrites it, and only the settings lead there.
 */
import { homedir } from 'node:os';
import { dirname, join, sep } from 'node:path';
import { entriesOf, lookAt, nameOf, readSmallFile, realpath } from '../foundation/exact-names.ts';
import { isFolder } from '../foundation/file-errors.ts';
import { inItsTurn } from '../foundation/in-turns.ts';
import { isOnNetwork } from '../foundation/mounts.ts';
import { quotedTexts } from '../foundation/quoted-texts.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { beginsBinary } from '../foundation/text-file.ts';
import { isDatabase } from './databases.ts';
import { madeByTools } from './made-by-tools.ts';

const HOME = /^(~|\$HOME)(?=\/)/;
/** What may stand for a folder at the beginning of a path, such as "$root". */
const VARIABLE = /^\$\w+(?=\/)/;
/** What else may stand in a line with a path: the dash of a list, and a remark. */
const BESIDE_PATH = /^-\s*|\s+#.*$/g;
const LEADS_UP = /(^|[\\/])\.\.[\\/]/;

/** Settings are small, and lie at most this many folders below the one in which their program works. */
const LARGEST = 64 * 1024;
const DEEPEST = 2;
const [MOST_FILES, MOST_FOLDERS] = [500, 100];
/** The most files of which the paths are remembered. */
const MOST_KNOWN = 10_000;

interface Settings {
  size: number;
  ctimeMs: number;
  /** The paths in these settings. `isFull`: written in full, and not from the settings' own folder. */
  named: { path: string; isFull: boolean }[];
}

const known = new Map<string, Settings>();

export const withHome = (path: string) => path.replace(HOME, homedir());

/**
 * The folders outside `folder` to which the settings there lead, or those in the folders around it up to `top`. These
 * name a folder, or a file in it, by the full path, or a database by any path. Leaves out hidden folders without a
 * database, since many programs lie there, and other computers, for which each command would have to wait.
 */
export async function foldersInSettings(folder: string, top: string): Promise<string[]> {
  if (isOnNetwork(folder)) return [];
  const settings = await filesBelow(folder, DEEPEST);
  for (let above = folder; pathBelow(top, above);) {
    above = dirname(above);
    settings.push(...(await filesBelow(above, 0)));
  }
  const named = new Map<string, boolean>();
  for (const file of settings)
    for (const { path, isFull } of await pathsIn(file))
      if (!path.startsWith(folder + sep)) named.set(path, isFull || named.get(path) === true);
  const found = new Set<string>();
  for (const [path, isFull] of named) {
    const place = lookAt(path) && (await realpath(path).catch(() => ''));
    if (!place || isOnNetwork(place)) continue;
    const holding = isFolder(place) ? place : dirname(place);
    const isHidden = /[\\/]\./.test(holding);
    const isAround = holding === folder || Boolean(pathBelow(holding, folder));
    if ((isFull && !isHidden && !isAround) || (await isDatabase(place))) found.add(holding);
  }
  return [...found];
}

/** The files in a folder and, up to `depth` folders below, in those that no tool has made. The nearest come first. */
async function filesBelow(folder: string, depth: number): Promise<string[]> {
  const files: string[] = [];
  let level = [folder];
  for (let deep = 0; deep <= depth; deep++) {
    const below: string[] = [];
    for (const place of level.slice(0, MOST_FOLDERS)) {
      const entries = await entriesOf(place).catch(() => []);
      const names = entries.filter((entry) => !entry.isFolder).map(({ name }) => name);
      files.push(...names.sort().map((name) => join(place, name)));
      if (files.length >= MOST_FILES) return files.slice(0, MOST_FILES);
      for (const { name, isFolder } of entries)
        if (isFolder && !name.startsWith('.') && madeByTools(name, names) === 'no')
          below.push(join(place, name));
    }
    level = below;
  }
  return files;
}

async function pathsIn(file: string): Promise<Settings['named']> {
  const found = await inItsTurn(() => lookAt(file));
  if (!found?.isFile() || !found.size || found.size > LARGEST) return [];
  const { size, ctimeMs } = found;
  const before = known.get(file);
  if (before?.size === size && before.ctimeMs === ctimeMs) return before.named;
  const bytes = await readSmallFile(file).catch(() => Buffer.of());
  const named = beginsBinary(bytes) ? [] : await inItsTurn(() => pathsAmong(nameOf(bytes), dirname(file)));
  if (known.size >= MOST_KNOWN) known.clear();
  known.set(file, { size, ctimeMs, named });
  return named;
}

function pathsAmong(text: string, folder: string): Settings['named'] {
  const values = new Set(
    quotedTexts(text).map((value) => withHome(value.trim().replaceAll(BESIDE_PATH, ''))),
  );
  // a program may put the path of a folder around its own in front, as in `dirname(__DIR__) . '/data/shop.db'`
  const tops = [sep, dirname(folder), dirname(dirname(folder))];
  return [...values].flatMap((value) => {
    if (LEADS_UP.test(value)) return { path: join(folder, value), isFull: false };
    // most texts that begin like a full path are addresses of pages or remarks, and have no such folder at the top
    const path = value.replace(VARIABLE, '');
    const [, first = ''] = /^[\\/]+([^\\/]+)[\\/]+[^\\/]/.exec(path) ?? [];
    const from = first ? tops.filter((top) => lookAt(join(top, first))) : [];
    return from.map((top) => ({ path: join(top, path), isFull: top === sep }));
  });
}
