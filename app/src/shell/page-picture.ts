// A picture of what a page shows in its view.
import type { Session } from './browser/pipe.ts';
import { fittedSize } from './picture-size.ts';
import type { PictureForm } from './types.ts';

export async function takePicture(view: Session, form: PictureForm = {}): Promise<Buffer> {
  const { data } = await view.send('Page.captureScreenshot', {
    format: form.jpegQuality ? 'jpeg' : 'png',
    quality: form.jpegQuality,
    clip: form.maxWidth || form.maxHeight ? await fittedClip(view, form) : undefined,
  });
  return Buffer.from(data, 'base64');
}

/** The part of the page to picture, with the scale: a large view that is scaled only afterwards would be cut off. */
async function fittedClip(view: Session, form: PictureForm) {
  const measured = await view.look('[scrollX, scrollY, innerWidth, innerHeight, devicePixelRatio]');
  const [x = 0, y = 0, width = 1, height = 1, ratio = 1] = measured as number[];
  return { x, y, width, height, scale: fittedSize({ width, height }, form).width / width / ratio };
}
