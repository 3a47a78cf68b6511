/** Lists a repository's objects by reading its files: git itself fails if anything else in the repository is broken. */
import { createHash } from 'node:crypto';
import { join, resolve } from 'node:path';
import { createInflate } from 'node:zlib';
import { entriesOf, readFile } from '../foundation/exact-names.ts';
import { isThere } from '../foundation/file-errors.ts';

const FANOUT = 8;
const NAMES = FANOUT + 256 * 4;
const MOST_BORROWED = 5;

export interface ObjectStore {
  has(name: string): Promise<boolean>;
}

/** `objects` is the repository's folder of this name. Objects borrowed from other repositories count too. */
export async function openObjects(objects: string): Promise<ObjectStore> {
  const folders = await withBorrowed(objects);
  const packs: Buffer[] = [];
  for (const folder of folders) {
    const entries = await entriesOf(join(folder, 'pack')).catch(() => []);
    const names = new Set(entries.map(({ name }) => name));
    for (const name of names) {
      if (!name.endsWith('.idx') || !names.has(name.replace(/idx$/, 'pack'))) continue;
      const index = await readFile(join(folder, 'pack', name)).catch(() => Buffer.of()); // closed by another account
      if (index.length > NAMES) packs.push(index);
    }
  }
  return {
    async has(name) {
      if (packs.some((index) => isListed(index, name))) return true;
      for (const folder of folders) if (await isThere(join(folder, looseFile(name)))) return true;
      return false;
    },
  };
}

/** Whether a file with a git object or pack is undamaged. Other files count as sound. */
export async function isSound(file: string, isSha256: boolean): Promise<boolean> {
  const digest = (bytes: Buffer) =>
    createHash(isSha256 ? 'sha256' : 'sha1')
      .update(bytes)
      .digest();
  const loose = /([0-9a-f]{2})\/([0-9a-f]{38,62})$/.exec(file);
  if (!loose && !/\.(pack|idx)$/.test(file)) return true;
  const bytes = await readFile(file).catch(() => undefined);
  if (!bytes) return true;
  const end = isSha256 ? -32 : -20;
  if (!loose) return digest(bytes.subarray(0, end)).equals(bytes.subarray(end));
  const content = await wholeContent(bytes);
  return content !== undefined && digest(content).toString('hex') === loose[1]! + loose[2]!;
}

/** Decompresses a loose object. Undefined if it's damaged, also if only something was added at its end. */
const wholeContent = (bytes: Buffer) =>
  new Promise<Buffer | undefined>((resolve) => {
    const inflater = createInflate();
    const pieces: Buffer[] = [];
    inflater.on('data', (piece: Buffer) => pieces.push(piece));
    inflater.on('error', () => resolve(undefined));
    inflater.on('end', () =>
      resolve(inflater.bytesWritten === bytes.length ? Buffer.concat(pieces) : undefined),
    );
    inflater.end(bytes);
  });

const looseFile = (name: string) => join(name.slice(0, 2), name.slice(2));

/** All object names in a pack's index. `digits` is the length of a name in this repository. */
export function* namesIn(index: Buffer, digits: number): Iterable<string> {
  const size = digits / 2;
  const count = index.readUInt32BE(NAMES - 4);
  for (let at = NAMES; at < NAMES + count * size; at += size) yield index.toString('hex', at, at + size);
}

function isListed(index: Buffer, name: string): boolean {
  const wanted = Buffer.from(name, 'hex');
  const first = wanted[0] ?? 0;
  let from = first ? index.readUInt32BE(FANOUT + (first - 1) * 4) : 0;
  const most = Math.floor((index.length - NAMES) / wanted.length);
  // the index may be damaged and name a place beyond its end
  let to = Math.min(index.readUInt32BE(FANOUT + first * 4), most);
  while (from < to) {
    const middle = (from + to) >> 1;
    const at = NAMES + middle * wanted.length;
    const order = wanted.compare(index, at, at + wanted.length);
    if (!order) return true;
    if (order < 0) to = middle;
    else from = middle + 1;
  }
  return false;
}

async function withBorrowed(objects: string): Promise<string[]> {
  const folders = [objects];
  for (const folder of folders) {
    const listed = await readFile(join(folder, 'info', 'alternates')).catch(() => '');
    const others = String(listed)
      .split('\n')
      .filter((line) => line && !line.startsWith('#'));
    for (const other of others) if (folders.length <= MOST_BORROWED) folders.push(resolve(folder, other));
  }
  return folders;
}
