// Reads which disks are mounted where. A disk that is mounted twice gives each of its files a second path.
import { readdirSync, readFileSync, readlinkSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname } from 'node:path';

/** Types of file systems that other computers can write to as well. */
const NETWORK =
  /^(cifs|smb\w*|nfs\d?|afs|ceph|lustre|ncpfs|9p|virtiofs|vboxsf|davfs|fuse\.(sshfs|gvfsd-fuse|rclone|davfs2?|s3fs|gcsfuse|glusterfs|vmhgfs-fuse|google-drive-ocamlfuse))$/;

/** Disks without file owners, such as memory sticks: all their files have the same owner and the same mode. */
const OWNERLESS = /^(vfat|msdos|exfat|ntfs3?|hfsplus|fuse(blk|\.(ntfs|exfat).*)?)$/;

/**
 * Disks that perhaps don't note when a file changed, only the time that programs can set. Of the disks with the type
 * `fuseblk`, those with exFAT don't note it, but those with NTFS do.
 */
const WITHOUT_CHANGE_TIMES = /^(vfat|msdos|exfat|fuse(blk|\.\w*fat.*))$/;

/**
 * Folders on other computers that perhaps don't note when a file changed. There `changedAt` also uses the time of the
 * file's folder: if all files counted as changed, reading them would take too long.
 */
const FAR_WITHOUT_CHANGE_TIMES =
  /^fuse(\.(sshfs|rclone|gvfsd-fuse|curlftpfs|gcsfuse|google-drive-ocamlfuse))?$/;

/** File systems on which Linux counts what a program writes: not those in memory or provided by a program. */
const COUNTS_BYTES = /^(ext[234]|xfs|btrfs|f2fs|jfs|vfat|msdos|exfat|ntfs3|overlay)$/;

/** File systems on which a copy can share its blocks with the original, so that nothing is written for it. */
const SHARES_BLOCKS = /^(btrfs|xfs|bcachefs|zfs|ocfs2)$/;

/** How long the table of mounts is reused, since reading it is slow. */
const TABLE_TRUSTED_MS = 1000;

/** Links to all disks by the numbers that they got when they were formatted. */
const BY_NUMBER = '/dev/disk/by-uuid';

interface Mount {
  place: string;
  /** The device number, which the next memory stick may get too. */
  disk: string;
  /** What is mounted: "/dev/sdb1" for example, or the address of a folder on another computer. */
  source: string;
  type: string;
  /** Which folder of the disk is mounted at `place`. */
  folder: string;
}

/** The mounts by their paths, "" for the root. `ofDisk` lists all mounts of the same disk. */
type MountTable = ReadonlyMap<string, { folder: string; type: string; ofDisk: Mount[] }>;

/**
 * Maps mount namespaces to the mounts that programs in them see. The key "" stands for this process's own namespace.
 */
const known = new Map<string, { at: number; mounts: MountTable }>();

/** All paths of a file. Only compare them, and never open them: another disk may be mounted over one of them. */
export function namesAcrossMounts(real: string): string[] {
  return process.platform === 'linux' ? namesOf(real, presentMounts()) : [real];
}

/**
 * Returns a function that turns a path as the process `pid` sees it, perhaps in a container, into all paths that the
 * file has for this app.
 */
export function namesFor(pid: string): (path: string) => string[] {
  const mounts = presentMounts();
  const seen = mountsSeenBy(pid);
  return (path) => namesOf(path, mounts, seen);
}

/** The device number of the disk on which a real path lies, as "major:minor". */
export function diskAt(real: string): string {
  const mounts = presentMounts();
  return mounts.get(mountAbove(real, mounts))?.ofDisk[0]?.disk ?? '';
}

/**
 * The folder at which the disk of a real path is mounted and, after a null character, the number that the disk got when
 * it was formatted, if it has one: memory cards of two cameras may have the same name, and so the same folder. Empty
 * for the root, and on other systems than Linux.
 */
export function mountedAt(real: string): string {
  const mounts = readMounts(mountTable('self'));
  const place = mountAbove(real, mounts);
  return place && named(place, mounts.get(place)?.ofDisk[0]);
}

/**
 * Compares two results of `mountedAt`. If one of them lacks the disk's number, only the folders are compared. The disk
 * with the home folder counts as the same one for ever: it has the app's data, so both have moved to a new disk together.
 */
export function isSameDisk(a: string, b: string): boolean {
  const [[place, number], [otherPlace, otherNumber]] = [ownDisk(a), ownDisk(b)];
  return place === otherPlace && (!number || !otherNumber || number === otherNumber);
}

function ownDisk(disk: string): string[] {
  const [place = '', ...number] = disk.split('\0');
  return `${homedir()}/`.startsWith(`${place}/`) ? [''] : [place, ...number];
}

function named(place: string, mount: Mount | undefined): string {
  const number = numberOf(mount?.source ?? '');
  return number ? `${place}\0${number}` : place;
}

function numberOf(source: string): string {
  if (!source.startsWith('/dev/')) return '';
  try {
    const device = realpathSync(source);
    return readdirSync(BY_NUMBER).find((name) => realpathSync(`${BY_NUMBER}/${name}`) === device) ?? '';
  } catch {
    return ''; // a disk that is just being removed, or a system without these links
  }
}

/** The folders in which a disk with this device number is mounted. */
export const placesOfDisk = (disk: string) => mountsOf(disk, presentMounts()).map(({ place }) => place);

/** The disks mounted below a real folder, each with a text that identifies the disk. */
export function disksBelow(folder: string): Map<string, string> {
  const disks = [...readMounts(mountTable('self'))].filter(([place]) => place.startsWith(`${folder}/`));
  return new Map(
    disks.map(([place, { ofDisk, folder }]) => [
      place,
      `${ofDisk[0]?.disk} ${folder}${named('', ofDisk[0])}`,
    ]),
  );
}

const typeAt = (real: string, mounts: MountTable) => mounts.get(mountAbove(real, mounts))?.type ?? '';

export const isOnNetwork = (real: string, mounts = presentMounts()) => NETWORK.test(typeAt(real, mounts));
/** Whether this computer itself sets the times of files, without rounding them. False on other systems than Linux. */
export const hasExactTimes = (real: string) =>
  presentMounts().size > 0 && !isOnNetwork(real) && knowsOwners(real);
export const countsWrittenBytes = (real: string) => COUNTS_BYTES.test(typeAt(real, presentMounts()));
/** Whether a program provides the file system, as for encrypted folders and, on many computers, for external disks. */
export const isByProgram = (real: string) => typeAt(real, presentMounts()).startsWith('fuse');
export const sharesBlocks = (real: string) => SHARES_BLOCKS.test(typeAt(real, presentMounts()));
export const knowsOwners = (real: string, mounts = presentMounts()) => !OWNERLESS.test(typeAt(real, mounts));

/**
 * When a file last changed, in milliseconds since 1970. That is `ctimeMs`, since programs can set `mtimeMs`. Some disks
 * don't have this time and give `mtimeMs` for both. On a disk of this computer, such as a memory card, the result is
 * then infinity, so that the file counts as changed. In a folder on another computer it is the time of the file's
 * folder, if that is later. That time changes when a program replaces the file by a new one, as most programs do that
 * keep a file's date.
 */
export function changedAt(
  real: string,
  { ctimeMs, mtimeMs }: { ctimeMs: number; mtimeMs: number },
  mounts = presentMounts(),
): number {
  if (ctimeMs !== mtimeMs) return ctimeMs;
  const type = typeAt(real, mounts);
  if (WITHOUT_CHANGE_TIMES.test(type)) return Infinity;
  return FAR_WITHOUT_CHANGE_TIMES.test(type) ? Math.max(ctimeMs, timeOf(dirname(real))) : ctimeMs;
}

/** A folder's time; infinity if it can't be read. */
function timeOf(folder: string): number {
  try {
    return statSync(folder).mtimeMs;
  } catch {
    return Infinity;
  }
}

const presentMounts = () => mountsIn('', 'self');

function mountsSeenBy(pid: string): MountTable {
  const space = spaceOf(pid);
  const mounts = space && space !== spaceOf('self') ? mountsIn(space, pid) : undefined;
  return mounts?.size ? mounts : presentMounts();
}

function mountsIn(space: string, pid: string): MountTable {
  const found = known.get(space);
  if (found && performance.now() - found.at < TABLE_TRUSTED_MS) return found.mounts;
  const mounts = readMounts(mountTable(pid));
  known.set(space, { at: performance.now(), mounts });
  return mounts;
}

/** The number of the process's mount namespace; empty if the system doesn't tell. */
function spaceOf(pid: string): string {
  try {
    return readlinkSync(`/proc/${pid}/ns/mnt`);
  } catch {
    return '';
  }
}

function mountAbove(real: string, mounts: MountTable): string {
  let place = withoutEnd(real);
  while (place && !mounts.has(place)) place = place.slice(0, place.lastIndexOf('/'));
  return place;
}

/** All paths of the file `real`. `seen`: the mounts of the process for which this is the path, if they differ. */
export function namesOf(real: string, mounts: MountTable, seen = mounts): string[] {
  const place = mountAbove(real, seen);
  const { folder = '', ofDisk = [] } = seen.get(place) ?? {};
  if (seen === mounts && ofDisk.length < 2) return [real]; // the disk is mounted once, as most are
  const onDisk = folder + withoutEnd(real).slice(place.length);
  const others = (seen === mounts ? ofDisk : mountsOf(ofDisk[0]?.disk, mounts))
    .filter((mount) => `${onDisk}/`.startsWith(`${mount.folder}/`))
    .map((mount) => mount.place + onDisk.slice(mount.folder.length) || '/');
  return [...new Set(seen === mounts ? [real, ...others] : others)];
}

const mountsOf = (disk: string | undefined, mounts: MountTable) =>
  [...mounts.values()].find(({ ofDisk }) => ofDisk[0]?.disk === disk)?.ofDisk ?? [];

export function readMounts(table: string): MountTable {
  const mounts = table.split('\n').flatMap((line): Mount[] => {
    const [facts = '', more = ''] = line.split(' - '); // the number of options before " - " varies
    const [, , disk = '', folder, place] = facts.split(' ').map(plainText);
    const [type = '', source = ''] = more.split(' ').map(plainText);
    return folder && place
      ? [{ disk, source, type, folder: withoutEnd(folder), place: withoutEnd(place) }]
      : [];
  });
  return new Map(
    mounts.map(({ place, disk, type, folder }) => [
      place,
      { folder, type, ofDisk: mounts.filter((one) => one.disk === disk) },
    ]),
  );
}

function mountTable(pid: string): string {
  try {
    return readFileSync(`/proc/${pid}/mountinfo`, 'utf8');
  } catch {
    return ''; // only Linux has this table, and only while the process runs
  }
}

const withoutEnd = (path: string) => path.replace(/\/$/, '');
const plainText = (field: string) =>
  field.replace(/\\([0-7]{3})/g, (_, code: string) => String.fromCharCode(parseInt(code, 8)));
