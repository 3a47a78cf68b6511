/** What owners, their programs and agents do with files and folders, and what a folder then holds. */
import * as files from 'node:fs';
import { join } from 'node:path';
import { nameOf, onDisk } from '../../app/src/foundation/exact-names.ts';

/** A file, link or folder. `text` is a file's text, a link's target after "-> ", or "/" for a folder. */
export interface Entry {
  text: string;
  mode: number;
  /** When the file was last changed. Empty for a link, and for a folder, whose time changes with its content. */
  time: number | '';
}
export type Tree = Map<string, Entry>;

export const isFolder = (entry: Entry | undefined) => entry?.text === '/';
export const isSame = (a: Entry | undefined, b: Entry | undefined) =>
  a?.text === b?.text && a?.mode === b?.mode && (a?.time ?? 0) === (b?.time ?? 0);

export function readTree(folder: string, rel = '', tree: Tree = new Map()): Tree {
  for (const name of namesIn(join(folder, rel))) {
    const path = join(rel, name);
    const place = onDisk(join(folder, path));
    const found = files.lstatSync(place);
    const text = found.isDirectory()
      ? '/'
      : found.isFile()
        ? files.readFileSync(place, 'utf8')
        : `-> ${files.readlinkSync(place)}`;
    const time = found.isFile() ? Math.round(found.mtimeMs) : '';
    tree.set(path, { text, mode: found.isSymbolicLink() ? 0 : found.mode & 0o7777, time });
    if (found.isDirectory()) readTree(folder, path, tree);
  }
  return tree;
}

export function differences(before: Tree, after: Tree): string[] {
  return [...new Set([...before.keys(), ...after.keys()])].filter(
    (path) => !isSame(before.get(path), after.get(path)),
  );
}

const OLD = 1e9;

/**
 * Does with files what programs such as `mv`, `cp`, `tar` and editors do. Starting these programs would take too long.
 */
const on = {
  write: (path: string, text: string, flag = 'w') => files.writeFileSync(onDisk(path), text, { flag }),
  mode: (path: string, mode: number) => files.chmodSync(onDisk(path), mode),
  date: (path: string, time = OLD) => files.lutimesSync(onDisk(path), time, time),
  move: (from: string, to: string) => files.renameSync(onDisk(from), onDisk(to)),
  remove: (path: string) => files.rmSync(onDisk(path), { recursive: true }),
  folder: (path: string) => files.mkdirSync(onDisk(path)),
  link: (target: string, path: string) => files.symlinkSync(onDisk(target), onDisk(path)),
  name: (file: string, path: string) => files.linkSync(onDisk(file), onDisk(path)),
};

/** Copies a file or folder over what is there, as `cp -r` does, or `cp -a` if `keepsTime` is set. */
function copy(from: string, to: string, keepsTime = false) {
  const [found, present] = [from, to].map((path) => files.lstatSync(onDisk(path), { throwIfNoEntry: false }));
  if (found!.isDirectory()) {
    if (!present) on.folder(to);
    for (const name of namesIn(from)) copy(join(from, name), join(to, name), keepsTime);
  } else if (found!.isSymbolicLink()) {
    if (present) on.remove(to);
    on.link(files.readlinkSync(onDisk(from)), to);
  } else files.copyFileSync(onDisk(from), onDisk(to));
  if (keepsTime && !found!.isSymbolicLink()) on.mode(to, found!.mode & 0o7777);
  if (keepsTime) on.date(to, found!.mtimeMs / 1000);
}

const namesIn = (folder: string) => files.readdirSync(onDisk(folder), { encoding: 'buffer' }).map(nameOf);

interface Doing {
  file: string;
  to: string;
  text: string;
  present: Entry | undefined;
  /** What the folder contained at the beginning. The action `unpack` writes parts of it again. */
  first: Tree;
  /** The name of the file within the folder. */
  rel: string;
}

/** The actions of owners and agents, by name. An action throws an error where a program would fail. */
export const ACTIONS: Record<string, (what: Doing) => void> = {
  write: ({ file, text }) => on.write(file, text),
  edit: ({ file, text }) => on.write(file, text, 'a'),
  // as editors do: through a new file and a rename
  save({ file, text, present }) {
    copy(file, `${file}.new`);
    on.write(`${file}.new`, (present?.text ?? '') + text);
    on.move(`${file}.new`, file);
  },
  copy: ({ file, to }) => copy(file, to),
  move: ({ file, to }) => on.move(file, to),
  merge({ file, to }) {
    copy(file, to, true);
    on.remove(file);
  },
  delete: ({ file }) => on.remove(file),
  link: ({ file, to }) => on.link(file, to),
  name: ({ file, to }) => on.name(file, to),
  close: ({ file, present }) => on.mode(file, present!.mode & 0o7700),
  share: ({ file, present }) => on.mode(file, present!.mode | (isFolder(present) ? 0o070 : 0o060)),
  // `chmod +x`
  start: ({ file, present }) => on.mode(file, present!.mode | 0o111),
  folder: ({ file }) => on.folder(file),
  date: ({ file }) => on.date(file),
  // as `tar` and `unzip` do: each file is removed and made anew with its old date
  unpack({ file, first, rel }) {
    for (const [path, { text, mode }] of first) {
      if (path !== rel && !path.startsWith(`${rel}/`)) continue;
      const place = file + path.slice(rel.length);
      const present = files.lstatSync(onDisk(place), { throwIfNoEntry: false });
      if (present && !present.isDirectory()) on.remove(place);
      if (text === '/') {
        if (!present?.isDirectory()) on.folder(place);
      } else if (text.startsWith('->')) on.link(text.slice(3), place);
      else on.write(place, text);
      if (mode) on.mode(place, mode);
      on.date(place);
    }
  },
};

/** Fills the folder with the files that each case of the random tests (`random-cases.ts`) begins with. */
export function makeFirst(folder: string, text: string) {
  for (const rel of ['docs', 'docs/in', 'plans']) on.folder(join(folder, rel));
  // two of them have the same size and date, as price lists of one year may
  for (const rel of ['a', 'docs/a', 'docs/c', 'docs/in/d']) on.write(join(folder, rel), `${text}${rel}\n`);
  on.link('docs/a', join(folder, 'latest'));
  const modes = { plans: 0o700, 'docs/in': 0o2750, 'docs/c': 0o600, 'docs/a': 0o755 };
  for (const [rel, mode] of Object.entries(modes)) on.mode(join(folder, rel), mode);
  for (const rel of ['a', 'docs/a', 'docs/c', 'docs/in/d', 'docs/in', 'docs', 'plans', 'latest'])
    on.date(join(folder, rel));
}
