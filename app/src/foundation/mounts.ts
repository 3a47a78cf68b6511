// A folder can stand in two places without any link: where a disk, or a part of one, is mounted once more.
import { readFileSync } from 'node:fs';

/** What the system calls disks that other computers write to as well. */
const NETWORK =
  /^(cifs|smb\w*|nfs\d?|afs|ceph|lustre|ncpfs|9p|virtiofs|vboxsf|davfs|fuse\.(sshfs|gvfsd-fuse|rclone|davfs2?|s3fs|gcsfuse|glusterfs|vmhgfs-fuse|google-drive-ocamlfuse))$/;

/** Disks of other systems, such as memory sticks: all on them belongs to one account, and is open to the same people. */
const OWNERLESS = /^(vfat|msdos|exfat|ntfs3?|hfsplus|fuse(blk|\.(ntfs|exfat).*)?)$/;

/** To read the table takes as long as to compare many paths. */
const TABLE_TRUSTED_MS = 1000;

interface Mount {
  place: string;
  disk: string;
  type: string;
  /** What of the disk is seen there. */
  folder: string;
}

/** By their place, which is "" for the root, each with all mounts of its disk. */
type MountTable = ReadonlyMap<string, { folder: string; type: string; ofDisk: Mount[] }>;

let known: { at: number; mounts: MountTable } | undefined;

/** A real path and the other names of its place. Only to compare: another disk may hide what they name. */
export function namesAcrossMounts(real: string): string[] {
  return process.platform === 'linux' ? namesOf(real, presentMounts()) : [real];
}

/** The system's two numbers for the disk on which a real path lies, with ":" between them. */
export function diskAt(real: string): string {
  const mounts = presentMounts();
  return mounts.get(mountAbove(real, mounts))?.ofDisk[0]?.disk ?? '';
}

const typeAt = (real: string, mounts: MountTable) => mounts.get(mountAbove(real, mounts))?.type ?? '';

export const isOnNetwork = (real: string, mounts = presentMounts()) => NETWORK.test(typeAt(real, mounts));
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
    const [facts = '', more = ''] = line.split(' - '); // between them stand as many options as there are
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
    return ''; // a system that tells nobody
  }
}

const withoutEnd = (path: string) => path.replace(/\/$/, '');
const plainText = (field: string) =>
  field.replace(/\\([0-7]{3})/g, (_, code: string) => String.fromCharCode(parseInt(code, 8)));
