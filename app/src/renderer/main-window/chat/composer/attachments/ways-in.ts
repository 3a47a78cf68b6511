// How files reach the composer: picked, dropped on the window or pasted. A long pasted text becomes a chip too.
import { isNearDropZone } from '../../../../controls/drop-zone.ts';
import { iconLabel } from '../../../../controls/icon-label.ts';
import { el } from '../../../../shared/element.ts';
import { chooseFiles } from '../../../../shared/page-files.ts';
import { t } from '../../../../words/lookup.ts';
import { destinations, isChatShown, isDialogOpen } from '../../../ground/layout/index.ts';
import { place } from '../../../ground/place/index.ts';
import { box } from '../box.ts';
import { addFiles, addFilesLater, addPastedText } from './attachments.ts';

const longPaste = { characters: 2000, lines: 25 };

let overlay: HTMLElement | undefined;

export function startWaysIn() {
  destinations.offer('btn-attach', pickFiles);
  box().addEventListener('paste', foldLongPaste);
  document.addEventListener('paste', (event) => takeFiles(event, event.clipboardData));
  takeDroppedFiles();
}

export function pickFiles() {
  if (!place.agentId) return;
  void chooseFiles({ multiple: true }).then(addFilesLater());
  box().focus();
}

/** Nothing is attached to a message that the owner doesn't see, nor taken from a screen that wants files itself. */
const takesFilesAt = (target: EventTarget | null) =>
  place.agentId !== '' && isChatShown() && !isDialogOpen() && !isNearDropZone(target);

/** A view that has its own use for files has prevented the event's default by now. */
function takeFiles(event: Event, carried: DataTransfer | null) {
  if (!carried?.files.length || event.defaultPrevented || !takesFilesAt(event.target)) return;
  addFiles(carried.files);
  box().focus();
}

function foldLongPaste(event: ClipboardEvent) {
  if (!event.clipboardData || event.clipboardData.files.length) return;
  const text = event.clipboardData.getData('text/plain');
  const lines = text.split('\n').length;
  if (text.length < longPaste.characters && lines < longPaste.lines) return;
  event.preventDefault();
  addPastedText(text, lines);
}

function takeDroppedFiles() {
  /** Entering a child comes before leaving its parent, so only the count tells when the window is left. */
  let entered = 0;
  let enteredLast: EventTarget | null = null;
  /** A picture of the page is dragged as a file, too. */
  let begunHere = false;

  const onFileDrag = (
    name: 'dragenter' | 'dragleave' | 'dragover' | 'drop',
    hear: (event: DragEvent) => void,
  ) =>
    document.addEventListener(name, (event) => {
      if (!begunHere && event.dataTransfer?.types.includes('Files')) hear(event);
    });
  const count = (now: number) => {
    entered = Math.max(now, 0);
    showOverlay(entered > 0 && takesFilesAt(enteredLast));
  };

  window.addEventListener('dragstart', (event) => (begunHere = !event.defaultPrevented));
  // a dragged element that is drawn anew meanwhile never says that its drag ended; the pointer is back only then
  for (const name of ['dragend', 'pointerover']) window.addEventListener(name, () => (begunHere = false));

  onFileDrag('dragenter', ({ target }) => {
    enteredLast = target;
    count(entered + 1);
  });
  onFileDrag('dragleave', () => count(entered - 1));
  // what is not accepted here, the shell refuses
  onFileDrag('dragover', (event) => takesFilesAt(event.target) && event.preventDefault());
  onFileDrag('drop', (event) => {
    count(0);
    takeFiles(event, event.dataTransfer);
  });
}

function showOverlay(shown: boolean) {
  if (shown && !overlay) {
    overlay = Object.assign(el('div'), { id: 'drop-overlay' });
    overlay.append(iconLabel('file', () => t('attach_drop')));
    document.body.append(overlay);
  }
  overlay?.classList.toggle('hidden', !shown);
}
