import { readDataUrl } from '../../../../shared/page-files.ts';

// Shrinks the owner's pictures before they are kept or sent.

export const LARGEST_PHOTO = 12 * 1024 * 1024;
/** The longer side of a shrunk picture, in pixels. */
const LONGEST_SIDE = 1440;
const QUALITY = 0.85;

/**
 * Returns the picture as a JPEG data address, upright, on white, with at most `LONGEST_SIDE` pixels on its longer side.
 * A picture that can't be drawn is returned as it is; an unreadable file gives an empty text.
 */
export async function smallerPicture(file: File): Promise<string> {
  const original = await readDataUrl(file).catch(() => '');
  if (!original) return '';
  try {
    const picture = await createImageBitmap(file, { imageOrientation: 'from-image' });
    const scale = Math.min(1, LONGEST_SIDE / Math.max(picture.width, picture.height));
    const board = document.createElement('canvas');
    board.width = Math.max(1, Math.round(picture.width * scale));
    board.height = Math.max(1, Math.round(picture.height * scale));
    const pen = board.getContext('2d');
    if (!pen) return original;
    pen.fillStyle = 'white';
    pen.fillRect(0, 0, board.width, board.height);
    pen.drawImage(picture, 0, 0, board.width, board.height);
    picture.close();
    return board.toDataURL('image/jpeg', QUALITY);
  } catch {
    return original;
  }
}
