// The attachments of the open draft, shown as chips above its text.
import { cut } from '../../../../../shared/cut.ts';
import { iconButton } from '../../../../controls/icon-button.ts';
import { ownDirection } from '../../../../controls/row-parts.ts';
import { iconEl } from '../../../../look/icons.ts';
import { $, el } from '../../../../shared/element.ts';
import { localize } from '../../../../words/bound-texts.ts';
import { t } from '../../../../words/lookup.ts';
import { box, boxDraft, paintWithBox } from '../box.ts';
import type { Attachment } from '../outgoing-text.ts';
import { onAttachmentChanged, removeAttachment } from './attachments.ts';

const glyphs = { image: 'image', audio: 'mic', file: 'file' };
const longestTip = 400;

/** One chip per attachment, so that its picture is loaded only once. */
const chips = new WeakMap<Attachment, { element: HTMLElement; paint(): void }>();
let painted: readonly Attachment[] = [];

export function startAttachmentChips() {
  paintWithBox(paintBar);
  onAttachmentChanged((attachment) => chips.get(attachment)?.paint());
}

function paintBar() {
  const { attachments } = boxDraft();
  if (attachments === painted) return;
  const bar = $('attachments-bar');
  const grew = attachments.length > painted.length;
  painted = attachments;
  bar.classList.toggle('hidden', !attachments.length);
  bar.replaceChildren(...attachments.map(chipOf));
  if (grew) bar.scrollTop = bar.scrollHeight;
}

function chipOf(attachment: Attachment) {
  const chip = chips.get(attachment) ?? makeChip(attachment);
  chips.set(attachment, chip);
  chip.paint();
  return chip.element;
}

function makeChip(attachment: Attachment) {
  const element = el('li');
  const face = el('span', 'attachment-face');
  const words = el('span', 'meta');
  words.appendChild(ownDirection('name', attachment.filename)).dataset.rowName = '';
  const standing = words.appendChild(el('span', 'sub'));
  const remove = iconButton(
    'close',
    () => t('remove'),
    () => {
      removeAttachment(attachment);
      box().focus();
    },
  );
  let picture: HTMLImageElement | undefined;

  standing.role = 'status';
  if (attachment.pasted) words.dataset.tip = cut(attachment.text, longestTip);
  localize(remove, () => `${t('remove')}: ${attachment.filename}`, 'ariaLabel');
  element.append(face, words, remove);

  function paint() {
    const { kind, status, preview, reason } = attachment;
    if (preview) picture ??= previewOf(preview, dropPreview);
    element.className = `attachment-chip ${status}${picture ? ' with-preview' : ''}`;
    face.replaceChildren(picture ?? iconEl(status === 'error' ? 'warning' : glyphs[kind], 16));
    if (status === 'loading') face.append(el('span', 'spinner'));
    localize(standing, () =>
      status === 'loading' ? t('attaching') : reason ? `${t('attach_failed')}. ${reason()}` : '',
    );
  }

  function dropPreview() {
    attachment.preview = picture = undefined;
    paint();
  }

  return { element, paint };
}

function previewOf(file: Blob, onBroken: () => void) {
  const picture = el('img');
  picture.alt = '';
  picture.draggable = false;
  picture.src = URL.createObjectURL(file);
  picture.onload = () => URL.revokeObjectURL(picture.src);
  picture.onerror = () => {
    URL.revokeObjectURL(picture.src);
    onBroken();
  };
  return picture;
}
