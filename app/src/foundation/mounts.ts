// Reads which disks are mounted where. A disk that is mounted twice gives each of its files a second path.
import { readFileSync } from 'node:fs';

/** Types of file systems that other computers can write to as well. */
const NETWORK =
  /^(cifs|smb\w*|nfs\d?|afs|ceph|lustre|ncpfs|9p|virtiofs|vboxsf|davfs|fuse\.(sshfs|gvfsd-fuse|rclone|davfs2?|s3fs|gcsfuse|glusterfs|vmhgfs-fuse|google-drive-ocamlfuse))$/;

/** Disks without file owners, such as memory sticks: all their files have the same owner and the same mode. */
const OWNERLESS = /^(vfat|msdos|exfat|ntfs3?|hfsplus|fuse(blk|\.(ntfs|exfat).*)?)$/;

/**
 * File systems on which Linux counts what a program writes (`write_bytes`). It doesn't for disks in memory, nor for those
 * that another program drives.
 */
const COUNTS_BYTES = /^(ext[234]|xfs|btrfs|f2fs|jfs|vfat|msdos|exfat|ntfs3|overlay)$/;

/** How long the table is reused, since reading it is slow. */
const TABLE_TRUSTED_MS = 1000;

interface Mount {
  place: string;
  disk: string;
  type: string;
  /** The folder of the disk that is mounted there. */
  folder: string;
}

/** Keys are the paths of the mounts, "" for the root. `ofDisk` lists all mounts of the same disk. */
type MountTable = ReadonlyMap<string, { folder: string; type: string; ofDisk: Mount[] }>;

let known: { at: number; mounts: MountTable } | undefined;

/** All paths of the same file. Only to compare, never to open: another disk may be mounted over one of them. */
export function namesAcrossMounts(real: string): string[] {
  return process.platform === 'linux' ? namesOf(real, presentMounts()) : [real];
}

/** The device number of the disk on which a real path lies, as "major:minor". */
export function diskAt(real: string): string {
  const mounts = presentMounts();
  return mounts.get(mountAbove(real, mounts))?.ofDisk[0]?.disk ?? '';
}

const typeAt = (real: string, mounts: MountTable) => mounts.get(mountAbove(real, mounts))?.type ?? '';

export const isOnNetwork = (real: string, mounts = presentMounts()) => NETWORK.test(typeAt(real, mounts));
/** Whether the times of files are this computer's own and not rounded. Only known on Linux. */
export const hasExactTimes = (real: string, mounts = presentMounts()) =>
  mounts.size > 0 && !isOnNetwork(real, mounts) && knowsOwners(real, mounts);
export const countsWrittenBytes = (real: string, mounts = presentMounts()) =>
  COUNTS_BYTES.test(typeAt(real, mounts));
export const knowsOwners = (real: string, mounts = presentMounts()) => !OWNERLESS.test(typeAt(real, mounts));

function presentMounts(): MountTable {
  if (!known || performance.now() - known.at > TABLE_TRUSTED_MS)
    known = { at: performance.now(), mounts: readMounts(mountTable()) };
  return known.mounts;
}

function mountAbove(real: string, mounts: MountTable): string {
  let place = withoutEnd(real);
  while (place && !mounts.has(place)) place = place.slice(0, place.lastIndexOf('/'));
  return place;
}

export function namesOf(real: string, mounts: MountTable): string[] {
  const place = mountAbove(real, mounts);
  const { folder = '', ofDisk = [] } = mounts.get(place) ?? {};
  const onDisk = folder + withoutEnd(real).slice(place.length);
  const others = ofDisk
    .filter((mount) => `${onDisk}/`.startsWith(`${mount.folder}/`))
    .map((mount) => mount.place + onDisk.slice(mount.folder.length) || '/');
  return [...new Set([real, ...others])];
}

export function readMounts(table: string): MountTable {
  const mounts = table.split('\n').flatMap((line): Mount[] => {
    const [facts = '', more = ''] = line.split(' - '); // before " - " stands any number of options
    const [, , disk = '', folder, place] = facts.split(' ').map(plainText);
    const [type = ''] = more.split(' ');
    return folder && place ? [{ disk, type, folder: withoutEnd(folder), place: withoutEnd(place) }] : [];
  });
  return new Map(
    mounts.map(({ place, disk, type, folder }) => [
      place,
      { folder, type, ofDisk: mounts.filter((one) => one.disk === disk) },
    ]),
  );
}

function mountTable(): string {
  try {
    return readFileSync('/proc/self/mountinfo', 'utf8');
  } catch {
    return ''; // no such table on this system
  }
}

const withoutEnd = (path: string) => path.replace(/\/$/, '');
const plainText = (field: string) =>
  field.replace(/\\([0-7]{3})/g, (_, code: string) => String.fromCharCode(parseInt(code, 8)));
