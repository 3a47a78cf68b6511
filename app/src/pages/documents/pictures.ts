import { extOf } from '../../shared/document-blocks.ts';
import { MAX_PICTURE, MAX_PICTURES } from './limits.ts';
import type { Archive } from '../../foundation/zip.ts';

const mediaTypes = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
]);

/** Returns a picture's data address; undefined if the picture is left out. */
export type Pictures = (name: string) => string | undefined;

/** Each picture is read once, but counts towards the limit each time it is shown: the window gets a copy for each. */
export function picturesOf(archive: Archive): Pictures {
  const known = new Map<string, { src: string; size: number } | undefined>();
  let left = MAX_PICTURES;

  function read(name: string) {
    const type = mediaTypes.get(extOf(name));
    const bytes = type ? archive.read(name, Math.min(MAX_PICTURE, left)) : null;
    if (!bytes?.length) return undefined;
    return { src: `data:${type};base64,${bytes.toString('base64')}`, size: bytes.length };
  }

  return (name) => {
    if (!known.has(name)) known.set(name, read(name));
    const picture = known.get(name);
    if (!picture || picture.size > left) return undefined;
    left -= picture.size;
    return picture.src;
  };
}
