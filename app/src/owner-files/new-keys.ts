/**
 * Finds keys and passwords that an agent has renewed together with what they open. The owner may have gone on with a
 * safe of passwords, for example, that only opens with its new key file.
 */
import { isUtf8 } from 'node:buffer';
import { readBeginning, stat } from '../foundation/exact-names.ts';
import type { TwoVersions } from '../foundation/file-pieces.ts';
import { changedByAgents } from './agents-changes.ts';
import type { Checkpoint } from './point-store.ts';

/**
 * How files begin that are useless without a key or password: safes of KeePass, encrypted disks, what `openssl`, `gpg`,
 * `age` and `ansible-vault` have encrypted, and certificates.
 */
const LOCKED =
  /^(\x03\xd9\xa2\x9a|LUKS\xba\xbe|Salted__|\x8c.\x04|age-encryption|\$ANSIBLE_VAULT|-----BEGIN )/s;
const SHOWS_LOCKED = 16;
const LARGEST_KEY = 16 * 1024;
/** A text that is only a key or password: a single word, or one in the formats of certificates or of KeePassXC. */
const KEY = /^(\S{8,}\s*$|-----BEGIN |<\?xml.*<KeyFile>)/s;
/** A key among settings. */
const SETTING = /^\w+=["']?(base64:)?[\w+/-]{32,}=*["']?\r?$/gm;
/** How many bytes of other keys are looked at. They are random, so hardly any comes twice. */
const SHOWS_KEY = 64;

/**
 * A restore or undo would take back the files `taken`, but not the files `staying`. Returns the new keys among `taken`
 * if agents have also changed one of `staying` that is useless without a key.
 */
export async function withNewKeys<File extends TwoVersions>(
  taken: File[],
  staying: TwoVersions[],
  { point }: { point?: Pick<Checkpoint, 'at_ms'> },
): Promise<File[]> {
  const locked: string[] = [];
  for (const { present } of point ? staying : []) {
    const beginning = await readBeginning(present, SHOWS_LOCKED).catch(() => Buffer.of());
    if (LOCKED.test(beginning.toString('latin1'))) locked.push(present);
  }
  if (!point || !locked.length) return [];
  const changed = await changedByAgents(point.at_ms);
  const keys: File[] = [];
  for (const file of locked.some((place) => changed.has(place)) ? taken : [])
    if (await isNewKey(file)) keys.push(file);
  return keys;
}

async function isNewKey({ present, saved }: TwoVersions): Promise<boolean> {
  const [has, had] = [await smallFile(present), await smallFile(saved)];
  if (!has.length || has.equals(had)) return false;
  const start = has.subarray(0, SHOWS_KEY);
  if (!isUtf8(has)) return new Set(start).size * 4 > start.length * 3;
  const text = String(has);
  return KEY.test(text) || (text.match(SETTING) ?? []).some((line) => !had.includes(line));
}

async function smallFile(path: string): Promise<Buffer> {
  const { size } = await stat(path).catch(() => ({ size: Infinity }));
  return size > LARGEST_KEY ? Buffer.of() : readBeginning(path, LARGEST_KEY).catch(() => Buffer.of());
}
