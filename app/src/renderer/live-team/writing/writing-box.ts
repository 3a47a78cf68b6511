// The parts shared by all boxes in which the owner writes to an agent: chips for the chosen action and the files, the
// button to attach files, and the reading of pasted or dropped files.
import { fill, h } from '../../shared/h.ts';
import { iconButton } from '../chrome/icon-button.ts';
import { isOff, S } from '../live-model/store.ts';
import { DEMO } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { taskIcon } from '../task-circles/task-icons.ts';
import { t } from '../words/words.ts';
import { draftBack, putBack } from './drafts.ts';
import type { FileKind, FileName } from '../../../shared/message-files.ts';
import { attAdd, attDrop, attWaiting, fileRead, filesChanged, type FileRecord } from './message-files.ts';
import type { ReadyAction } from './outgoing.ts';
import { voxButton } from './voice-message.ts';

interface Place {
  /** Files dropped on this element are attached to the message. */
  el: HTMLElement;
  ta: HTMLTextAreaElement;
  /** Id of the agent that the box is open on; empty while the box is closed. */
  who(): string;
  placeholder(): string;
  label(): string;
  /** Called when the chips have been redrawn. */
  painted?(): void;
}

export interface WritingBox extends Place {
  act: ReadyAction | undefined;
  /** The chips for action and files, shown above the text. */
  chips: HTMLElement;
  /** The buttons shown beside the send button. */
  tools: HTMLElement;
  paint(): void;
  focus(): void;
  /** Chooses a ready action, or removes the chosen one. The action is sent with the owner's message, never at once. */
  choose(act: ReadyAction | undefined): void;
}

const attIcon = (kind: FileKind) => ({ image: 'image', video: 'play', file: 'doc' })[kind];

const boxes: WritingBox[] = [];
export const boxOn = (agentId: string) => boxes.find((box) => box.who() === agentId);

const panelBox = () => boxes.find(({ el, who }) => el.id === 'result' && who());

/** The agent whose conversation is open beside the cards; empty if there is none. */
export const agentInPanel = () => panelBox()?.who() ?? '';

/** Adds a letter typed outside any field to the open conversation. False if none is open for writing. */
export function typeInPanel(letter: string): boolean {
  const panel = panelBox();
  if (!panel || panel.ta.disabled) return false;
  panel.focus();
  panel.ta.setRangeText(letter, panel.ta.selectionStart, panel.ta.selectionEnd, 'end');
  return true;
}

const chooser = h('input', { type: 'file', multiple: true, hidden: true, tabindex: '-1' });
let choosingFor: WritingBox | undefined;

export function makeWritingBox(place: Place): WritingBox {
  const { ta } = place;
  const status = h('span.sr-only', { role: 'status' });
  const attach = iconButton('clip', t('att_btn'), choose);
  attach.hidden = DEMO;
  const box: WritingBox = {
    ...place,
    act: undefined,
    chips: h('.box-chips', { hidden: true }),
    tools: h('.box-tools', attach, status),
    paint: () => paint(box),
    focus: () => box.ta.focus({ preventScroll: true }),
    choose(act) {
      box.act = act;
      paint(box);
      box.focus();
    },
  };
  box.tools.append(voxButton(box));
  boxes.push(box);
  function choose() {
    if (!box.who()) return;
    choosingFor = box;
    chooser.value = ''; // else the same file couldn't be chosen again
    chooser.click();
  }
  takeFiles(box);
  filesChanged.add((agentId) => agentId === box.who() && paint(box));
  draftBack.add((message) => {
    if (boxOn(message.agentId) !== box) return;
    box.act ??= message.act;
    putBack(ta, message);
    ta.dispatchEvent(new Event('input'));
    paint(box);
  });
  fileRead.add(({ agentId, file }) => {
    if (boxOn(agentId) === box) status.textContent = file.bad ? `${file.name}: ${file.bad}` : file.name;
  });
  return box;
}

const addFiles = (box: WritingBox, files: Iterable<File>) => {
  attAdd(box.who(), files, box.ta.value);
  box.focus();
};

const dragsFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false;

function takeFiles(box: WritingBox) {
  const { el, ta } = box;
  ta.addEventListener('paste', (event) => {
    const pasted = event.clipboardData;
    if (!pasted?.files.length || pasted.getData('text/plain').trim() || !box.who() || DEMO) return;
    event.preventDefault();
    addFiles(box, pasted.files);
  });
  el.addEventListener('dragover', (event) => {
    if (!dragsFiles(event) || !box.who()) return;
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer!.dropEffect = 'copy';
    el.classList.add('dropping');
  });
  el.addEventListener('dragleave', ({ relatedTarget }) => {
    if (!el.contains(relatedTarget as Node | null)) el.classList.remove('dropping');
  });
  el.addEventListener('drop', (event) => {
    if (!dragsFiles(event)) return;
    event.preventDefault();
    event.stopPropagation();
    el.classList.remove('dropping');
    if (box.who()) addFiles(box, event.dataTransfer!.files);
  });
}

function paint(box: WritingBox) {
  const { act, ta, chips } = box;
  const waiting = attWaiting(box.who());
  fill(chips, act && actChip(box, act), ...waiting.map((file) => fileChip(box, file)));
  chips.hidden = !act && !waiting.length;
  box.el.classList.remove('dropping');
  ta.placeholder = act ? t('act_details') : box.placeholder();
  ta.ariaLabel = act ? `${act.label}: ${t('act_details')}` : box.label();
  box.painted?.();
}

const actChip = (box: WritingBox, act: ReadyAction) =>
  h(
    'span.box-chip.act',
    { title: act.prompt },
    ico(taskIcon(act)),
    h('b', { dir: 'auto' }, act.label),
    iconButton('close', `${t('act_clear')}: ${act.label}`, () => box.choose(undefined)),
  );

function fileChip(box: WritingBox, file: FileRecord) {
  const { name, bad, busy, url, kind } = file;
  const state = bad || (busy && t('att_reading'));
  return h(
    'span.box-chip',
    { title: bad || name, class: bad ? 'bad' : busy && 'busy' },
    url ? h('img', { src: url, alt: '' }) : ico(attIcon(kind)),
    h('span.lines', h('b', { dir: 'auto' }, name), state && h('small', state)),
    iconButton('close', `${t('att_remove')}: ${name}`, () => {
      attDrop(box.who(), file);
      box.focus();
    }),
  );
}

/** The chip for a file of a message that was sent. */
export const sentChip = ({ kind, name }: FileName) =>
  h('span.box-chip', { title: name }, ico(attIcon(kind)), h('b', { dir: 'auto' }, name));

/** Lets the owner attach files by a dialog, or drop them on agents' cards. Elsewhere only text boxes take files. */
export function takeDroppedFiles(cards: HTMLElement, openBox: (agentId: string) => void) {
  document.body.append(chooser);
  chooser.onchange = () => {
    const box = choosingFor;
    if (box?.who() && chooser.files?.length) addFiles(box, chooser.files);
  };
  const cardAt = ({ target }: Event) =>
    target instanceof Element && cards.contains(target) ? target.closest<HTMLElement>('.wc') : null;
  let marked: HTMLElement | null = null;
  function mark(card: HTMLElement | null) {
    if (marked === card) return;
    marked?.classList.remove('dropping');
    card?.classList.add('dropping');
    marked = card;
  }
  addEventListener('dragover', (event) => {
    if (!dragsFiles(event)) return;
    event.preventDefault(); // also where files are refused, or the browser would open the file in place of the page
    const card = DEMO ? null : cardAt(event);
    event.dataTransfer!.dropEffect = card ? 'copy' : 'none';
    mark(card);
  });
  addEventListener('dragleave', ({ relatedTarget }) => relatedTarget || mark(null));
  addEventListener('drop', (event) => {
    if (!dragsFiles(event)) return;
    event.preventDefault();
    mark(null);
    const agent = S.byId.get(cardAt(event)?.dataset.id ?? '');
    if (!agent || DEMO || isOff(agent)) return;
    if (!boxOn(agent.id)) openBox(agent.id);
    const box = boxOn(agent.id);
    if (box) addFiles(box, event.dataTransfer!.files);
  });
}
