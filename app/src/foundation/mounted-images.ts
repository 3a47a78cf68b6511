/**
 * Disk images that are mounted, such as an encrypted safe for documents. The system itself writes into such a file, so
 * no program has it open. Linux shows each mounted image as a disk with a name like "loop0".
 */
import { readFileSync } from 'node:fs';
import { BLOCK } from './file-facts.ts';
import { namesIn } from './folder-entries.ts';
import { placesOfDisk } from './mounts.ts';

const DISKS = '/sys/block';
const OF_IMAGE = /^loop\d+$/;
/** Which of a disk's counters tells how much was written to it, in blocks. */
const WRITTEN = 6;

export const isOfImage = (disk: string) => OF_IMAGE.test(disk);

/** The names of the disks of all images in use. */
export const disksOfImages = () =>
  namesIn(DISKS).filter((disk) => isOfImage(disk) && imageOf(disk).length > 0);

/** The image's path, with the system's mark if the file was deleted; empty if the disk has no image. */
export const imageOf = (disk: string) => Buffer.from(factOf(`${disk}/loop/backing_file`), 'latin1');

export const isReadOnly = (disk: string) => factOf(`${disk}/ro`) === '1';

export const bytesWrittenTo = (disk: string) =>
  Number(factOf(`${disk}/stat`).trim().split(/\s+/)[WRITTEN] ?? 0) * BLOCK;

/** The folders in which the owner sees what the image contains, or the name of its disk if it isn't mounted. */
export const shownAt = (disk: string) =>
  numbersOf(disk, disk)
    .flatMap((number) => placesOfDisk(number))
    .join(', ') || disk;

/** The device numbers of a disk, its partitions, and the disks that were made from these by decrypting them. */
function numbersOf(place: string, name: string): string[] {
  const partitions = namesIn(`${DISKS}/${place}`).filter((entry) => entry.startsWith(`${name}p`));
  const decrypted = namesIn(`${DISKS}/${place}/holders`);
  return [
    factOf(`${place}/dev`),
    ...partitions.flatMap((entry) => numbersOf(`${place}/${entry}`, entry)),
    ...decrypted.flatMap((entry) => numbersOf(`${place}/holders/${entry}`, entry)),
  ];
}

function factOf(name: string): string {
  try {
    return readFileSync(`${DISKS}/${name}`, 'latin1').replace(/\n$/, '');
  } catch {
    return '';
  }
}
