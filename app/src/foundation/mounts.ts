// A folder can stand in two places without any link: where a disk, or a part of one, is mounted once more.
import { readFileSync } from 'node:fs';

/** To read the table takes as long as to compare many paths. */
const TABLE_TRUSTED_MS = 1000;

interface Mount {
  place: string;
  disk: string;
  /** What of the disk is seen there. */
  folder: string;
}

let known: { at: number; names: Map<string, string> } | undefined;

/** The one name that a real path shares with all others of its file. Only to compare: other disks may hide that place. */
export function nameAcrossMounts(real: string): string {
  if (process.platform !== 'linux') return real;
  if (!known || performance.now() - known.at > TABLE_TRUSTED_MS)
    known = { at: performance.now(), names: namesOfMounts(mountTable()) };
  return renamed(real, known.names);
}

export function renamed(real: string, names: ReadonlyMap<string, string>): string {
  let place = withoutEnd(real);
  while (place && !names.has(place)) place = place.slice(0, place.lastIndexOf('/'));
  return (names.get(place) ?? place) + real.slice(place.length);
}

/** Each mounted place by the name that its folder has where most of its disk is seen; the root is "". */
export function namesOfMounts(table: string): Map<string, string> {
  const mounts = table.split('\n').flatMap((line): Mount[] => {
    const [, , disk = '', folder, place] = line.split(' ').map(plainText);
    return folder && place ? [{ disk, folder: withoutEnd(folder), place: withoutEnd(place) }] : [];
  });
  const widestFirst = mounts.toSorted((a, b) => a.folder.length - b.folder.length);
  return new Map(
    mounts.map(({ place, disk, folder }) => {
      const widest = widestFirst.find(
        (one) => one.disk === disk && `${folder}/`.startsWith(`${one.folder}/`),
      );
      return [place, widest ? widest.place + folder.slice(widest.folder.length) : place];
    }),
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
