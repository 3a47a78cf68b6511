// The owner's remarks on changed lines, written under the lines and sent to the agent in one message.
import { busyButton } from '../../../controls/busy-button.ts';
import { openCopy, type CopyPlace, type WorkingCopy } from '../../../controls/working-copy.ts';
import { button, el } from '../../../shared/element.ts';
import { isComposing } from '../../../shared/keys.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t, tf } from '../../../words/lookup.ts';
import { openPlaceKeys } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { sendText, steerLiveRun } from '../composer/index.ts';
import { remarksText, type Remark } from './remarks-text.ts';

type RemarkedLine = Omit<Remark, 'words'>;

/** The remarks in one conversation, kept until they are sent or cleared. */
interface Remarks {
  copy: WorkingCopy<{ remarks: Remark[]; message: string }>;
  /** The id of the message that will contain the remarks, the same for every retry. */
  message: string;
  /** The remarks by the key of their line, in the order in which they were added. */
  byLine: Map<string, Remark>;
}

let open: Remarks | undefined;
let bar: { element: HTMLElement; send: HTMLElement } | undefined;

const keyOf = ({ path, line, side }: RemarkedLine) => `${side}${line} ${path}`;
const inPane = <Found extends HTMLElement>(selector: string) =>
  document.querySelectorAll<Found>(`.side-body[data-tab='changes'] ${selector}`);

/** The remarks in the open conversation. */
function here(): Remarks {
  if (open) return open;
  const { agentId, conversationId } = openPlaceKeys();
  const place: CopyPlace = {
    id: ['remarks', agentId, conversationId].join('|'),
    ...{ isRecord: false, name: 'work_changes' },
  };
  const byLine = new Map<string, Remark>();
  const take = ({ remarks }: { remarks: Remark[] }) =>
    remarks.forEach((remark) => byLine.set(keyOf(remark), remark));
  const copy = openCopy(place, { remarks: [] as Remark[], message: '' }, (returned) => {
    take(returned);
    if (open?.byLine === byLine) paintBar();
  });
  take(copy.value());
  open = { copy, byLine, message: copy.value().message || crypto.randomUUID() };
  return open;
}

/** Call this when another conversation is opened: `here` then returns the remarks of that one. */
export function leaveRemarks() {
  open = undefined;
}

/** Call this when the open conversation has got another id: the remarks move to the new id. */
export function renameRemarks() {
  if (!open?.byLine.size) return leaveRemarks();
  const { byLine, copy, message } = open;
  copy.end();
  leaveRemarks();
  here().message = message;
  for (const remark of byLine.values()) keep(remark);
}

/** The line's remark, shown under its row. Empty if the line has no remark. */
export function keptRemark(row: HTMLElement, line: RemarkedLine): HTMLElement[] {
  const remark = here().byLine.get(keyOf(line));
  if (!remark) return [];
  const note = button('wd-kept', remark.words, () => editRemark(row, line));
  note.dir = 'auto';
  note.dataset.remark = keyOf(line);
  return [note];
}

export function editRemark(row: HTMLElement, line: RemarkedLine) {
  const under = row.nextElementSibling;
  if (under?.matches('.wd-remark')) return under.querySelector('textarea')?.focus();
  if (under?.matches('.wd-kept')) under.remove();

  const field = Object.assign(el('textarea'), { rows: 2, dir: 'auto' });
  const before = here().byLine.get(keyOf(line))?.words ?? '';
  field.value = before;
  localize(field, () => t('work_remark_placeholder'), 'placeholder');
  const form = el('form', 'wd-remark');
  field.oninput = () => keep({ ...line, words: field.value.trim() });
  form.append(
    field,
    el('button', 'tiny-btn', () => t('add')),
  );

  function close() {
    form.replaceWith(...keptRemark(row, line));
    row.querySelector('button')?.focus();
  }
  form.onsubmit = (event) => {
    event.preventDefault();
    keep({ ...line, words: field.value.trim() });
    close();
  };
  field.onkeydown = (event) => {
    if (isComposing(event)) return;
    if (event.key === 'Enter' && !event.shiftKey) form.requestSubmit();
    else if (event.key === 'Escape') {
      keep({ ...line, words: before });
      close();
    } else return;
    event.preventDefault();
    event.stopPropagation();
  };
  row.after(form);
  field.focus();
}

/** The bar that sends or clears the remarks. Hidden while there are none. */
export function remarksBar(): HTMLElement {
  if (bar) {
    paintBar();
    return bar.element;
  }
  const send = busyButton('primary', '', sendRemarks);
  const element = el('footer', 'wd-bar hidden');
  element.append(
    send,
    button(
      'ghost',
      () => t('clear'),
      () => drop(here(), [...here().byLine.values()]),
    ),
  );
  bar = { element, send };
  paintBar();
  return element;
}

function paintBar() {
  if (!bar) return;
  const n = here().byLine.size;
  bar.element.classList.toggle('hidden', !n);
  localize(bar.send, () => (n === 1 ? t('work_remark_send') : tf('work_remarks_send', { n })));
}

/** Stores a remark, or removes it if it has no words. */
function keep(remark: Remark) {
  const { byLine } = here();
  byLine.delete(keyOf(remark));
  if (remark.words) byLine.set(keyOf(remark), remark);
  store(here());
  paintBar();
}

const store = ({ copy, byLine, message }: Remarks) =>
  copy.change({ remarks: [...byLine.values()], message: byLine.size ? message : '' });

/** Removes `some` remarks, except those that the owner changed while they were being sent. */
function drop(from: Remarks, some: Remark[]) {
  const { byLine } = from;
  from.message = crypto.randomUUID();
  for (const remark of some) if (byLine.get(keyOf(remark)) === remark) byLine.delete(keyOf(remark));
  store(from);
  if (from !== open) return;
  for (const note of inPane('.wd-kept')) if (!byLine.has(note.dataset.remark ?? '')) note.remove();
  paintBar();
}

async function sendRemarks() {
  for (const unfinished of inPane<HTMLFormElement>('.wd-remark')) unfinished.requestSubmit();
  const from = here();
  const leaving = [...from.byLine.values()];
  if (!leaving.length) return;
  const message = remarksText(leaving, t('work_deleted'));
  await from.copy.send(async () => {
    const { message: id } = from;
    const taken = state.run.busy
      ? await steerLiveRun(message, id)
      : (await sendText(message, message, { id })).ok;
    if (taken) drop(from, leaving);
  });
}
