/**
 * A web server's or a colleague's file that an agent has deleted can only come back as the owner's own. Those to whom it
 * belonged may then do with it what they could before.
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

/** Who may do what with a file or folder. Older points don't know all of it. */
export interface Owned {
  mode: number;
  uid?: number | undefined;
  gid?: number | undefined;
}

type Present = Required<{ [fact in keyof Owned]: number }>;

const MODE = 0o7777;

const isAnothers = ({ uid }: Owned, present: Present) => uid !== undefined && uid !== present.uid;
const isOtherGroups = ({ gid }: Owned, present: Present) => gid !== undefined && gid !== present.gid;

/** The mode that it has once it is back: the system shows the rights that a list gives as those of the group. */
export const modeBack = (owned: Owned, present: Present) =>
  (isAnothers(owned, present) ? owned.mode | ((owned.mode & 0o700) >> 3) : owned.mode) & MODE;

/** As far as this account can make it so. */
export const isOwnedSo = (owned: Owned, present: Present) =>
  (present.mode & MODE) === modeBack(owned, present) &&
  !(isOtherGroups(owned, present) && mayGiveTo(owned.gid!));

/** The same for access lists and tags. */
export function isMarkedSo(owned: Owned, present: Present, had?: Attributes, has?: Attributes): boolean {
  if (!isAnothers(owned, present) && !isOtherGroups(owned, present)) return holdsAttributes(has, had);
  return holdsAttributes(withoutList(has), withoutList(had));
}

/** A file that was just written anew, and belonged to somebody `before`. */
export async function shareAsBefore(path: string, before: Present) {
  const { uid, gid } = await lstat(path);
  if (uid !== before.uid || gid !== before.gid)
    await giveTo(path, before, (await attributesOf([path])).get(path));
}

/** `setMode` is for those who have changed it for a while. */
export async function giveTo(
  path: string,
  owned: Owned,
  attributes: Attributes = {},
  setMode = (mode: number) => chmod(path, mode),
) {
  const before = await lstat(path);
  // one by one: mostly only the group is this account's to give
  if (isOtherGroups(owned, before)) await lchown(path, -1, owned.gid!).catch(() => {});
  if (isAnothers(owned, before)) await lchown(path, owned.uid!, -1).catch(() => {});
  const present = await lstat(path);
  const accounts = isAnothers(owned, present) ? [owned.uid!] : [];
  const groups = isOtherGroups(owned, present) ? [owned.gid!] : [];
  if (accounts.length + groups.length > 0) {
    const list = listWith({ accounts, groups }, owned.mode, attributes[ACCESS_LIST]);
    await giveAttributes(path, { ...attributes, [ACCESS_LIST]: list });
  }
  // last: all before it takes marks off the mode. Where a disk knows no lists, the group's rights stand for them
  await setMode(modeBack(owned, present));
}

const withoutList = ({ [ACCESS_LIST]: _, ...others }: Attributes = {}) => others;

/** Others than root only to their own groups. */
const mayGiveTo = (gid: number) =>
  process.getuid?.() === 0 || process.getgid?.() === gid || process.getgroups?.().includes(gid) === true;
