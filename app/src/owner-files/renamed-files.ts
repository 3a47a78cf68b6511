/**
 * Finds out whether a file mentions another by the name that an agent has given it: pages name their pictures, the
 * database of a document library its documents, and programs their modules. These could no longer be opened from there
 * if a restore took the name back and left the page, database or program as it is.
 */
import { basename, dirname, extname, join, relative, sep } from 'node:path';
import { onDisk, percentEncoded } from '../foundation/exact-names.ts';
import { withinReach, type TwoVersions } from '../foundation/file-pieces.ts';
import { inTurns } from '../foundation/in-turns.ts';
import { isDatabase } from './databases.ts';
import { finderOf } from './find-texts.ts';
import { mayHaveText } from './packed-content.ts';

/** Shorter names without an ending, such as "oven", are also words. */
const SHORTEST = 8;
/** The codes that `percentEncoded` writes for characters that may also stand unencoded in an address's path. */
const ALLOWED = /%(24|26|2B|2C|3A|3B|3D|40)/g;

/**
 * What stands before the name of a folder if none of its files is named. `AFTER_FOLDER` has what stands after the name
 * and a "/" in other such places.
 */
const BEFORE_FOLDER = ['/', 'dir ', '_list ', '_named ', '=', '= ', ': '];
/** A folder named like this only counts together with the one above it: "08/2026" is more often a date or a number. */
const YEAR = /^\d+$/;
const AFTER_FOLDER = ['*', '%', '$', '"', "'", ' ', '\n'];

const HIDDEN_FOLDER = /(^|[/\\])\.[^/\\]+$/;

export interface Renamed {
  /** The path that the file had; empty if it isn't known. */
  from: string;
  /** The path that the file has. */
  to: string;
}

/**
 * The renamed files whose new names are in the present version of a file that stays, but not in its saved version. All
 * renamed files if such a file is too large to be searched. Their paths are relative to `folder`.
 */
export async function namedAnew<File extends Renamed>(
  renamed: File[],
  staying: TwoVersions[],
  folder: string,
): Promise<File[]> {
  const called = new Set<File>();
  const { near, beyond } = await withinReach(renamed.length ? staying : []);
  for (const { present } of beyond) if (await mayHaveText(present)) return renamed;
  let inPages: Names<File> | undefined;
  for (const { present, saved } of near) {
    const isLibrary = await isDatabase(present);
    const { names, find } = isLibrary
      ? await namesOf(renamed, folder, dirname(present))
      : (inPages ??= await namesOf(renamed, folder));
    const now = await find(present);
    const isThere = (name: string) => now.has(name);
    const found = now.size ? names.filter(({ fresh, bare }) => [...fresh, ...bare].some(isThere)) : [];
    for (const { file } of found.length ? await calledAnewAmong(found, { present, saved }) : [])
      called.add(file);
  }
  return renamed.filter((file) => called.has(file));
}

/**
 * The mentioned files that the saved version of a page, or of a document library's database, didn't mention by the same
 * name.
 */
async function calledAnewAmong<File extends Renamed>(
  called: Names<File>['names'],
  { present, saved }: TwoVersions,
) {
  const all = called.map((names) => ({ ...names, old: oldNames(names.file) }));
  const find = finderOf(all.flatMap(({ fresh, old, bare }) => [...fresh, ...old, ...bare]));
  const [now, before] = [await find(present), await find(saved)];
  const isNew = (name: string) => now.has(name) && !before.has(name);
  const isGone = (name: string) => before.has(name) && !now.has(name);
  // "oven.jpg" was there before too if the picture was called "pictures/oven.jpg"
  return all.filter(
    ({ fresh, old, bare }) => fresh.some(isNew) || old.some(isGone) || bare.some((name) => now.has(name)),
  );
}

/**
 * The files that `documents` mention by a relative path. If an agent has moved a whole folder before the owner went on
 * with a document in it, the document needs its pictures and chapters beside it.
 */
export async function calledBeside<File extends Pick<Renamed, 'to'>>(
  files: File[],
  documents: string[],
  folder: string,
): Promise<File[]> {
  const called = new Set<File>();
  const finders = new Map<string, ReturnType<typeof namesFrom<File>>>();
  const { near } = await withinReach(
    files.length ? documents.map((present) => ({ present, saved: '' })) : [],
  );
  const all = near.map(({ present }) => present);
  for (const path of all) {
    if (!(await mayHaveText(path))) continue;
    const { names, find } = finders.get(dirname(path)) ?? namesFrom(dirname(path), files, folder);
    finders.set(dirname(path), { names, find });
    const found = await find(path);
    for (const { file, own, asPart } of found.size ? names : []) {
      const isPart = asPart.some((name) => found.has(name));
      if (called.has(file) || !(isPart || own.some((name) => found.has(name)))) continue;
      called.add(file);
      // a chapter may have pictures of its own; links between notes aren't followed, since they often lead to all notes
      if (isPart) all.push(join(folder, file.to));
    }
  }
  return [...called];
}

/** The names by which a document in the folder `from` may mention files there or below, and a function to find them. */
function namesFrom<File extends Pick<Renamed, 'to'>>(from: string, files: File[], folder: string) {
  const names = files.flatMap((file) => {
    const path = relative(from, join(folder, file.to)).split(sep).join('/');
    if (path.startsWith('../')) return [];
    // a note with a folder of its own may mention files by their paths within that folder
    const own = [path, ...addressesOf(path), ...(path.includes('/') ? [path.replace(/^[^/]*/, '.')] : [])];
    const asPart = inPrograms(path.slice(0, path.length - extname(path).length));
    return { file, own: own.map(bytesOf), asPart: asPart.map(bytesOf) };
  });
  return { names, find: finderOf(names.flatMap(({ own, asPart }) => [...own, ...asPart])) };
}

/**
 * Returns a function that tells whether a file belongs to one of `paths` by its name: a film and its subtitles differ
 * only in their endings, as do a photo and its rating ("oven.nef" and "oven.nef.xmp"). Some programs keep the latter in
 * a hidden folder beside the photo.
 */
export function withNameOf(paths: string[]): (path: string) => boolean {
  const [bare, begun] = [new Set<string>(), new Set<string>()];
  for (const path of paths) {
    const [first = '', ...others] = beginningsOf(path);
    if (first) bare.add(first);
    for (const beginning of [first, ...others]) begun.add(beginning);
  }
  return (path) => {
    const [first = '', ...others] = beginningsOf(path);
    return first !== '' && (begun.has(first) || others.some((beginning) => bare.has(beginning)));
  };
}

/** The path without its last ending, without its last two, and so on. */
function beginningsOf(path: string): string[] {
  const place = join(dirname(path).replace(HIDDEN_FOLDER, ''), basename(path));
  const ending = extname(place);
  const bare = place.slice(0, place.length - ending.length);
  return ending ? [bare, ...beginningsOf(bare)] : [];
}

interface Names<File> {
  names: { file: File; fresh: string[]; bare: string[] }[];
  find(path: string): Promise<Set<string>>;
}

/**
 * The names by which a page may mention files, and a function to find them. With `library`, the folder of a document
 * library: the names by which the library's database may mention them.
 */
async function namesOf<File extends Renamed>(
  renamed: File[],
  folder: string,
  library = '',
): Promise<Names<File>> {
  const names: Names<File>['names'] = [];
  await inTurns(renamed, (file) => {
    const place = join(folder, file.to);
    const fresh = [...newNames(file), ...(library ? folderFrom(library, place) : [])].map(bytesOf);
    // a new file (one without `from`) may be a converted document; it keeps its name in the library, which stores the
    // format separately
    const bare = library && !file.from ? [bytesOf(basename(place, extname(place)))] : [];
    names.push({ file, fresh, bare });
  });
  return { names, find: finderOf(names.flatMap(({ fresh, bare }) => [...fresh, ...bare])) };
}

const oldNames = ({ from, to }: Renamed) => newNames({ from: to, to: from }).map(bytesOf);

/** The name as it stands in a file, with a character for each byte. */
const bytesOf = (name: string) => Buffer.from(onDisk(name)).toString('latin1');

/** How a library names the folder of a document: by its path relative to the library's own folder. */
function folderFrom(library: string, place: string): string[] {
  const path = relative(library, dirname(place)).split(sep).join('/');
  return path.startsWith('..') || path.length < SHORTEST ? [] : [path];
}

/**
 * How other files may name a renamed one: with its folder if that is new, and without its ending. An agent may have moved
 * "invoices" to "data/invoices", so that the old path is a part of the new one.
 */
function newNames({ from, to }: Renamed): string[] {
  if (!to) return [];
  const [old, parts] = [from.split(sep), to.split(sep)];
  let count = 1;
  while (count < parts.length && parts.at(-count) === old.at(-count)) count++;
  const isSameFolder = parts.at(-2) === old.at(-2);
  const counts = from ? [count] : [1, 2, 3].slice(0, parts.length);
  const names = counts.map((each) => parts.slice(-each).join('/'));
  const folders = (isSameFolder ? [count] : [2, 3]).map((each) => parts.slice(-each, -1).join('/'));
  const all = [...names.flatMap(namesOfFile), ...folders.filter(Boolean).flatMap(namesOfFolder)];
  return [...new Set(all.flatMap((each) => [each, each.replaceAll('&', '&amp;')]))];
}

function namesOfFile(name: string): string[] {
  const bare = name.slice(0, name.length - extname(name).length);
  // style sheets name a file without the "_" at its beginning
  const names = new Set([bare, bare.replace(/(^|\/)_(?=[^/]+$)/, '$1')]);
  return [...(bare === name ? [] : [name, ...addressesOf(name)]), ...[...names].flatMap(withoutEnding)];
}

/** How programs and manuals name a file without its ending. A short name only counts where it can't be a word. */
function withoutEnding(name: string): string[] {
  if (name.includes('/')) return [name, name.replaceAll('/', '.'), ...inNotes(name)];
  return [...inNotes(name), ...(name.length < SHORTEST ? inPrograms(name) : [name])];
}

/** How notes link to each other. Some programs write a page's folder before a colon, and blanks as "_" on the disk. */
const inNotes = (name: string) =>
  [name, name.replaceAll('/', ':').replaceAll('_', ' ')].flatMap((title) =>
    [']]', '|', '#'].map((next) => `[[${title}${next}`),
  );

/** How settings and programs name all files of a folder at once. */
const namesOfFolder = (name: string) => [
  ...AFTER_FOLDER.map((next) => `${name}/${next}`),
  ...(YEAR.test(name) ? [] : name.includes('/') ? [''] : BEFORE_FOLDER).map((before) => `${before}${name}\n`),
  ...inPrograms(name),
];

/** The forms in which programs name a file. None for a year, because years are often in quotes for other reasons. */
const inPrograms = (name: string) =>
  YEAR.test(name)
    ? []
    : [
        ...[`"${name}"`, `'${name}'`, `{${name}}`, `(${name})`, `/${name}"`, `/${name}'`, `/${name}:`],
        ...[`from ${name} import`, `import ${name}\n`, `mod ${name};`],
      ];

/** How pages and drawings write a path: some programs encode only what an address can't have at all. */
function addressesOf(path: string): string[] {
  const address = path.split('/').map(percentEncoded).join('/');
  return [address, address.replace(ALLOWED, decodeURIComponent)];
}
