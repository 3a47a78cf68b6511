// How files reach the composer: chosen, dropped or pasted. A long pasted text becomes an attachment too.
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

export function startReceivingFiles() {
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

/** Whether the composer takes files at `target`: in an agent's chat without a dialog, not near another drop zone. */
const takesFilesAt = (target: EventTarget | null) =>
  place.agentId !== '' && isChatShown() && !isDialogOpen() && !isNearDropZone(target);

/** Attaches dropped or pasted files. If another view has handled the event, its default is already prevented. */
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
  /** How many nested elements the drag is in. `dragenter` of a child comes before `dragleave` of its parent. */
  let entered = 0;
  let enteredLast: EventTarget | null = null;
  /** True while something from this page is dragged: a picture of the page counts as a file too. */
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
  // either event ends the drag: an element that is redrawn during its drag sends no `dragend`, but a `pointerover`
  // comes only after the drag
  for (const name of ['dragend', 'pointerover']) window.addEventListener(name, () => (begunHere = false));

  onFileDrag('dragenter', ({ target }) => {
    enteredLast = target;
    count(entered + 1);
  });
  onFileDrag('dragleave', () => count(entered - 1));
  // `page-guard.js` refuses files that no view accepts, because the browser would open them in place of this page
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
