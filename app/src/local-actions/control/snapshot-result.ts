/** What snapshots of browser and computer sessions share: ids, and a picture small enough to send. */
import { randomUUID } from 'node:crypto';
import { shell, type Picture } from '../../shell/index.ts';

/** The value of `source` in every snapshot. */
export const SOURCE = 'chromium';
const MAX_SHOT_CHARS = 170_000;
/** The size and quality to which every picture is first reduced. */
export const shotForm = { maxWidth: 1280, jpegQuality: 62 };

const LEAST_QUALITY = 28;
const charsOf = ({ bytes }: Picture) => bytes.length * 1.37;

export const newSnapshotId = () => `snap_${Date.now().toString(36)}_${randomUUID().slice(0, 8)}`;

/** A step's result with its picture, made smaller until it can be sent. Fields in `extra` take precedence. */
export async function shotResult<Extra extends object>(image: Picture, extra: Extra) {
  let shot = image;
  for (let { jpegQuality } = shotForm; charsOf(shot) > MAX_SHOT_CHARS && jpegQuality > LEAST_QUALITY;) {
    jpegQuality -= 12;
    shot = await shell.fitPicture(image.bytes, { jpegQuality });
  }
  return {
    done: true,
    screenshot_base64: shot.bytes.toString('base64'),
    image_width: shot.width,
    image_height: shot.height,
    ...extra,
  };
}
