/**
 * Ownership of restored files. A deleted file of a web server or a colleague can only be restored as this account's
 * own; an access list then gives the former owner and group their rights.
 */
import { chmod, lchown, lstat } from '../foundation/exact-names.ts';
import {
  ACCESS_LIST,
  attributesOf,
  giveAttributes,
  holdsAttributes,
  listWith,
  type Attributes,
} from '../foundation/file-attributes.ts';
import { unlessMissing } from '../foundation/file-errors.ts';
import { isOnNetwork } from '../foundation/mounts.ts';

/** The mode, account and group of a file or folder. Older restore points don't have all of them. */
export interface Owned {
  mode: number;
  uid?: number | undefined;
  gid?: number | undefined;
}

type Present = Required<{ [fact in keyof Owned]: number }>;

const MODE = 0o7777;
const EXECUTE = 0o111;

/**
 * Whether everybody who may read or write a file with this mode could already do so with the `earlier` one. Rights to
 * run the file don't count.
 */
export const showsNoMore = (mode: number, earlier: number) => (mode & ~EXECUTE & ~earlier) === 0;

const isAnothers = ({ uid }: Owned, present: Present) => uid !== undefined && uid !== present.uid;
const isOtherGroups = ({ gid }: Owned, present: Present) => gid !== undefined && gid !== present.gid;

/**
 * The mode that a restored file has. If it couldn't be given back to its former account, that account gets its rights
 * by an access list, and the system then shows the list's largest right as the group's.
 */
export const modeBack = (owned: Owned, present: Present) =>
  (isAnothers(owned, present) ? owned.mode | ((owned.mode & 0o700) >> 3) : owned.mode) & MODE;

export const isRoot = () => process.getuid?.() === 0;

/** Whether mode and group are as saved, as far as this account can set them, and what was root's still is. */
export const isOwnedSo = (owned: Owned, present: Present) =>
  (present.mode & MODE) === modeBack(owned, present) &&
  !(owned.uid === 0 && present.uid !== 0 && isRoot()) &&
  !(isOtherGroups(owned, present) && mayGiveTo(owned.gid!));

/** Whether access lists and tags are as saved, as far as this account can set them. */
export function isMarkedSo(owned: Owned, present: Present, had?: Attributes, has?: Attributes): boolean {
  if (!isAnothers(owned, present) && !isOtherGroups(owned, present)) return holdsAttributes(has, had);
  return holdsAttributes(withoutList(has), withoutList(had));
}

/** Gives a file that was just replaced back to the account and group that it had `before`. */
export async function shareAsBefore(path: string, before: Present) {
  const { uid, gid } = await lstat(path);
  if (uid !== before.uid || gid !== before.gid)
    await giveTo(path, before, (await attributesOf([path])).get(path));
}

/**
 * Runs `replace`, and then gives the new file the access list, the tags, the account and the group of the `old` one, which
 * may have had another path.
 */
export async function sharedAsBefore(path: string, replace: () => Promise<void>, old = path) {
  const before = await unlessMissing(lstat(old));
  const attributes = before && (await attributesOf([old])).get(old);
  await replace();
  // not without need: Shotwell takes a renamed photo for deleted if anything else happens to it just then
  if (attributes && !holdsAttributes((await attributesOf([path])).get(path), attributes))
    await giveAttributes(path, attributes);
  if (before) await shareAsBefore(path, before);
}

/**
 * Gives a file or folder back the account, group, access list and mode that it had. `setMode` replaces `chmod` for a
 * folder that has another mode during a restore and gets the saved one at its end.
 */
export async function giveTo(
  path: string,
  owned: Owned,
  attributes: Attributes = {},
  setMode = (mode: number) => changeMode(path, mode),
) {
  const before = await lstat(path);
  // group and account are set separately, since this account may often change only the group
  if (isOtherGroups(owned, before)) await lchown(path, -1, owned.gid!).catch(() => {});
  if (isAnothers(owned, before)) await lchown(path, owned.uid!, -1).catch(() => {});
  const present = await lstat(path);
  const accounts = isAnothers(owned, present) ? [owned.uid!] : [];
  const groups = isOtherGroups(owned, present) ? [owned.gid!] : [];
  if (accounts.length + groups.length > 0) {
    const list = listWith({ accounts, groups }, owned.mode, attributes[ACCESS_LIST]);
    await giveAttributes(path, { ...attributes, [ACCESS_LIST]: list });
  }
  // the mode is set last, because the calls above remove bits from it. On disks without access lists, the mode at least
  // gives the group the rights of the former account
  await setMode(modeBack(owned, present));
}

/** Sets a file's mode if it differs: only the file's owner may do that. */
async function changeMode(path: string, mode: number) {
  if (((await lstat(path)).mode & MODE) !== mode) await chmod(path, mode);
}

/**
 * Whether this account can give a file its old date. True on network disks, where the same account may have another
 * number.
 */
export const mayDate = (path: string, { uid }: { uid: number }) =>
  [0, undefined, uid].includes(process.getuid?.()) || isOnNetwork(path);

const withoutList = ({ [ACCESS_LIST]: _, ...others }: Attributes = {}) => others;

/** Whether this account may give files to the group: root to any group, others only to their own. */
const mayGiveTo = (gid: number) =>
  isRoot() || process.getgid?.() === gid || process.getgroups?.().includes(gid) === true;
