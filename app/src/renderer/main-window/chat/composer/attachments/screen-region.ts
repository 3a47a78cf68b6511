// Takes a picture of the screen and attaches the part that the owner selects.
import { dialogActions, alertDialog, makeDialog, showDialog } from '../../../../controls/dialogs.ts';
import { button, el } from '../../../../shared/element.ts';
import { qv2 } from '../../../../shared/qv2.ts';
import { friendlyError } from '../../../../words/failure-sentences.ts';
import { t } from '../../../../words/lookup.ts';
import { destinations } from '../../../ground/layout/index.ts';
import { place } from '../../../ground/place/index.ts';
import { box } from '../box.ts';
import { addFilesLater } from './attachments.ts';
import { partOfPicture, spanned, type Point, type Rectangle } from './region.ts';

let capturing = false;

export function startScreenRegion() {
  destinations.offer('btn-region', attachRegion);
}

async function attachRegion() {
  if (!place.agentId || capturing) return;
  const add = addFilesLater();
  capturing = true;
  try {
    const picture = new Image();
    picture.src = await qv2.screenCapture();
    await picture.decode();
    const part = await askForPart(picture);
    if (!part) return;
    add([await cutOut(picture, part)]);
    box().focus();
  } catch (failure) {
    await alertDialog({ title: () => t('region_failed'), body: () => friendlyError(failure) });
  } finally {
    capturing = false;
  }
}

/** Lets the owner select a part of the picture, in the picture's own pixels. Undefined if cancelled. */
async function askForPart(picture: HTMLImageElement): Promise<Rectangle | undefined> {
  const dialog = makeDialog(
    { title: () => t('region_title'), body: () => t('region_hint') },
    'region-dialog',
  );
  const sheet = selectionSheet(picture);
  let part: Rectangle | undefined;
  const attach = button(
    'primary',
    () => t('region_attach'),
    () => {
      const { naturalWidth: width, naturalHeight: height } = picture;
      part = partOfPicture(sheet.selection(), picture.getBoundingClientRect().width, { width, height });
      dialog.close();
    },
  );
  const { actions, cancel } = dialogActions(dialog, attach);

  dialog.id = 'modal-region';
  Object.assign(attach, { id: 'btn-region-attach', autofocus: true });
  cancel.id = 'btn-region-cancel';
  dialog.append(sheet.element, actions);
  await showDialog(dialog);
  return part;
}

/**
 * Shows the picture, on which the owner drags a frame. `selection` returns the frame in the page's pixels, not in the
 * picture's.
 */
function selectionSheet(picture: HTMLImageElement) {
  const element = Object.assign(el('div'), { id: 'region-canvas', dir: 'ltr' });
  const frame = el('div', 'region-frame hidden');
  let start: Point | undefined;
  let selection: Rectangle | undefined;

  function pointOf({ clientX, clientY }: PointerEvent): Point {
    const { x, y, width, height } = picture.getBoundingClientRect();
    const within = (value: number, most: number) => Math.min(Math.max(value, 0), most);
    return { x: within(clientX - x, width), y: within(clientY - y, height) };
  }

  function select(next: Rectangle | undefined) {
    selection = next;
    frame.classList.toggle('hidden', !next);
    if (!next) return;
    frame.style.translate = `${next.x}px ${next.y}px`;
    frame.style.inlineSize = `${next.width}px`;
    frame.style.blockSize = `${next.height}px`;
  }

  element.onpointerdown = (event) => {
    if (event.button !== 0) return;
    event.preventDefault();
    element.setPointerCapture(event.pointerId);
    start = pointOf(event);
    select(undefined);
  };
  element.onpointermove = (event) => start && select(spanned(start, pointOf(event)));
  element.onlostpointercapture = () => (start = undefined);

  Object.assign(picture, { alt: '', draggable: false });
  element.append(picture, frame);
  return { element, selection: () => selection };
}

async function cutOut(picture: HTMLImageElement, { x, y, width, height }: Rectangle) {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext('2d')?.drawImage(picture, -x, -y);
  const type = 'image/jpeg';
  return new File([await canvas.convertToBlob({ type, quality: 0.85 })], 'screen-region.jpg', { type });
}
