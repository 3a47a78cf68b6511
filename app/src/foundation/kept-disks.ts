/**
 * Makes sure that files reach the disk for which they are meant. When the owner closes an encrypted folder or removes a
 * disk, an empty folder is left in its place. A file that is written there isn't encrypted, and the encrypted folder
 * can't be opened over it. A check before the write can't prevent that, because the owner may close the folder right
 * after it. So the disk is kept open from the check until the last write, and `exact-names.ts` goes through the open
 * folder. The system then refuses to remove the disk. If the disk is removed by force, what is written still reaches it,
 * or the write fails.
 */
import { closeSync, openSync } from 'node:fs';
import { homedir } from 'node:os';
import { sep } from 'node:path';
import { disksBelow, mountedAt } from './mounts.ts';

/** Maps the folders at which kept disks are mounted to open handles of them, and to the number of tasks that need them. */
const kept = new Map<string, { handle: number; users: number }>();

/**
 * Runs `work`, which checks whether the disk of a real path and those mounted below it are there, and then writes. Does
 * nothing more on other systems than Linux.
 */
export async function keepingDisks<Result>(real: string, work: () => Promise<Result>): Promise<Result> {
  const places = [placeOfDisk(real), ...disksBelow(real).keys()].filter(
    // nobody can remove the disk that has the app's own data
    (place) => place && place !== placeOfDisk(homedir()),
  );
  const mine = places.filter(keep);
  try {
    return await work();
  } finally {
    mine.forEach(release);
  }
}

const placeOfDisk = (real: string) => mountedAt(real).split('\0')[0] ?? '';

function keep(place: string): boolean {
  const known = kept.get(place);
  if (known) known.users++;
  else {
    try {
      kept.set(place, { handle: openSync(place, 'r'), users: 1 });
    } catch {
      return false; // this account can't write there either, or the disk has just gone
    }
  }
  return true;
}

function release(place: string) {
  const disk = kept.get(place);
  if (!disk || --disk.users) return;
  kept.delete(place);
  closeSync(disk.handle);
}

/** The path by which to open a file: on a kept disk it leads through the open handle. */
export function throughKept(path: string): string {
  let place = '';
  for (const each of kept.keys())
    if (each.length > place.length && (path === each || path.startsWith(each + sep))) place = each;
  // not "/proc/self", since programs that the app starts get such paths too
  return place ? `/proc/${process.pid}/fd/${kept.get(place)!.handle}/.${path.slice(place.length)}` : path;
}
