// Pictures, clips and sounds in a reply, each with a button that saves it.
import { endMedia } from '../../../shared/end-media.ts';
import { checkedPath } from '../../../../shared/platform-path.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { el } from '../../../shared/element.ts';
import { fileNameOf } from '../../../shared/file-name.ts';
import { mediaPlaceholder } from '../../../shared/chat-markdown/draw.ts';
import { stateOfVisit } from '../../ground/place/index.ts';
import { sayAside } from '../run/index.ts';
import type { MessageRow } from '../transcript/index.ts';
import { mediaFrame, showInFrame } from './media-frame.ts';
import { mayComeLater, mediaButton, notShownNote } from './not-shown.ts';
import { blobOf, fetchMedia, saveAs } from './platform-files.ts';
import { recordedMedia } from './recorded-media.ts';

/** The greatest height of a picture, as in made.css. */
const highest = 420;

/** Shows the media of a reply. May be called again for the same row. */
export function showMedia({ body, message }: MessageRow) {
  const holders = () => [...body.querySelectorAll<HTMLElement>('.md-media')];
  const shown = holders().map(({ dataset }) => dataset.src ?? dataset.mediaPath ?? '');
  const recorded = recordedMedia(message.metadata, shown);
  if (recorded.length) {
    const box = el('div', 'md-made');
    box.append(...recorded.map(({ kind, path, name }) => mediaPlaceholder(kind, path, name)));
    body.prepend(box);
  }
  if (shown.length || recorded.length) holders().forEach(takeInHand);
}

function takeInHand(holder: HTMLElement) {
  const { src: path, kind, name: given } = holder.dataset;
  if (!path) return;
  delete holder.dataset.src;
  holder.dataset.mediaPath = path;
  const name = given || fileNameOf(path);
  const frame =
    kind === 'image' ? pictureFrame(path, name) : playerFrame(kind === 'audio' ? kind : 'video', path, name);
  const caption = el('span', 'md-caption');
  caption.append(el('bdi', '', name));
  if (checkedPath(path)) caption.append(saveButton(path, name));
  holder.replaceChildren(frame, caption);
}

/** Sizes of the pictures already shown in this conversation, by path, to reserve their space. */
const knownSizes = stateOfVisit('conversation', () => new Map<string, { width: number; height: number }>());

function pictureFrame(path: string, name: string) {
  const known = knownSizes().get(path);
  const made = mediaFrame('pictures', async (frame, gone) => {
    const { status, data_url } = await fetchMedia(path);
    if (gone.aborted) return;
    if (status !== 'ok') return showInFrame(frame, notShownNote(frame, status));
    const picture = el('img', 'md-image');
    picture.alt = name;
    picture.onerror = () => showInFrame(frame, notShownNote(frame, 'error'));
    picture.onload = () => {
      const { naturalWidth: width, naturalHeight: height } = picture;
      knownSizes().set(path, { width, height });
      picture.classList.toggle('tall', isTall({ width, height }));
      showInFrame(frame, picture);
    };
    picture.src = data_url;
  });
  if (!known?.height) return made;
  const { width, height } = known;
  const shown = Math.min(width, isTall(known) ? Infinity : (highest * width) / height);
  made.classList.add('known');
  made.style.setProperty('--known-width', `${shown}px`);
  made.style.setProperty('--known-shape', `${width} / ${height}`);
  return made;
}

/** Whether a picture is much higher than wide, such as one of a whole web page. */
const isTall = ({ width, height }: { width: number; height: number }) => height > 3 * width;

/**
 * The frame of a sound or clip. If loading fails but may succeed later, a note offers a retry. If it can't succeed,
 * only the caption stays.
 */
function playerFrame(kind: 'audio' | 'video', path: string, name: string) {
  return mediaFrame('clips', async (frame, gone) => {
    const { status, data_url } = await fetchMedia(path);
    if (mayComeLater(status)) return showInFrame(frame, notShownNote(frame, status, 'media_clip_not_loaded'));
    const bytes = status === 'ok' && !gone.aborted && (await blobOf(data_url));
    if (!bytes || gone.aborted) return frame.remove();
    showInFrame(frame, player(kind, bytes, name, gone));
  });
}

function player(kind: 'audio' | 'video', bytes: Blob, name: string, gone: AbortSignal) {
  const address = URL.createObjectURL(bytes);
  const made = el(kind);
  Object.assign(made, { controls: true, preload: 'metadata', ariaLabel: name, src: address });
  made.setAttribute('playsinline', '');
  made.setAttribute('controlslist', 'nodownload noremoteplayback'); // saving goes through our own button
  made.onerror = () => made.parentElement?.remove();
  gone.addEventListener('abort', () => {
    endMedia(made);
    URL.revokeObjectURL(address);
  });
  return made;
}

function saveButton(path: string, name: string) {
  async function save() {
    const saved = await saveAs(path, name);
    if (saved && 'whyNot' in saved) sayAside(saved.whyNot);
  }
  const button = mediaButton('save_as', (pressed) => whileBusy(pressed, save));
  button.classList.add('md-save');
  return button;
}
