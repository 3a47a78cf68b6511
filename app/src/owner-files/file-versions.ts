/** Tells whether two recorded versions of a file are the same. */
import { lstat } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { isDatabase } from './databases.ts';
import { isSameState, stateNow, type FileState } from './step-changes.ts';

/** A version of a file, as far as the records describe it. */
export interface Version {
  state?: FileState | undefined;
  digest?: string | undefined;
  /** The path of a copy of this version; empty if there is none. */
  copy?: string | undefined;
  /** Whether this version contains work of the owner that is newer than the restore point. */
  yours?: 'yes' | 'maybe' | undefined;
  /** The owner has only undone an agent's change. */
  isUndone?: boolean;
  /**
   * The path of a copy of the owner's newer work, if an agent deleted this work before the version was made; otherwise
   * empty.
   */
  deleted?: string | undefined;
  /**
   * The copy `deleted` may be the agent's work: the file changed while both owner and agent were at work, and no
   * program had it open when it was deleted.
   */
  isUnsure?: boolean | undefined;
  /**
   * The path of a copy of the file with the owner's newer work, from before agents changed it to this version; empty if
   * there is none.
   */
  owners?: string | undefined;
  /** Agents had changed the file before too, so the copy `owners` may also have their work. */
  isMixed?: boolean | undefined;
  /** Whether the owner had deleted the file, and only agents have made it again. */
  wasGone?: Version['yours'];
}

/** Whether nothing is known of a version: a file that was too large for a backup left neither digest nor copy. */
export const isUnknown = ({ state, digest, copy }: Version) => state === undefined && !digest && !copy;

/** The latest of the versions that is the same as `wanted`. */
export async function versionAmong(versions: Version[], wanted: Version): Promise<Version | undefined> {
  for (const version of versions.toReversed()) if (await isSameVersion(version, wanted)) return version;
  return undefined;
}

/** Compares two versions by size and time if both have these, otherwise by content alone. */
async function isSameVersion(a: Version, b: Version): Promise<boolean> {
  const [one, other] = [await stateOf(a), await stateOf(b)];
  if (one !== undefined && other !== undefined)
    return isSameState(one, other) && !(await differInContent(a, b));
  if (one === null || other === null) return false;
  const [first, second] = [await digestOf(a), await digestOf(b)];
  return Boolean(first) && first === second;
}

/**
 * Whether two versions of the same size and time differ in content. Some programs set a file's old time again, as when
 * the owner rotates a photo or writes into an encrypted safe. If a version can't be read any more, the times at which
 * the file last changed are compared.
 */
async function differInContent(a: Version, b: Version): Promise<boolean> {
  const [changed, otherChanged] = [a.state?.ctimeMs, b.state?.ctimeMs];
  if (changed && changed === otherChanged) return false;
  const isOne = () => isDatabase(a.copy || b.copy || '');
  if (!a.state || !hasContent(a) || !hasContent(b))
    return Boolean(changed && otherChanged) && !(await isOne());
  if (await areOneFile(a.copy, b.copy)) return false;
  const [one, other] = [await contentOf(a), await contentOf(b)];
  return Boolean(one && other) && one !== other && !(await isOne());
}

const hasContent = ({ state, digest, copy }: Version) => Boolean(state?.digest || digest || copy);

/** Whether two paths lead to the same file: restore points share the copies of files that haven't changed. */
async function areOneFile(a = '', b = ''): Promise<boolean> {
  if (!a || !b || a === b) return a !== '' && a === b;
  const [one, other] = [await lstat(a).catch(() => undefined), await lstat(b).catch(() => undefined)];
  return one !== undefined && one.ino === other?.ino && one.dev === other.dev;
}

/** The digest of a version; empty if no copy is kept, or if a program has written into the copy since. */
async function contentOf({ state = null, digest, copy }: Version): Promise<string> {
  if (state?.digest || digest || !copy) return state?.digest || digest || '';
  return isSameState(await stateNow(copy), state) ? sha256File(copy) : '';
}

/** The size and time of a version, if needed from its copy: a backup keeps the time of its file. */
async function stateOf(version: Version): Promise<FileState | undefined> {
  if (version.state === undefined && version.copy)
    version.state = (await stateNow(version.copy)) ?? undefined;
  return version.state;
}

async function digestOf(version: Version): Promise<string | undefined> {
  if (!version.digest && version.copy) version.digest = await sha256File(version.copy);
  return version.digest;
}
