// The owner's remarks on changed lines: written under the line, and sent to the agent as one message.
import { whileBusy } from '../../../controls/busy-button.ts';
import { button, el } from '../../../shared/element.ts';
import { isComposing } from '../../../shared/keys.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t, tf } from '../../../words/lookup.ts';
import { state } from '../../ground/window-state.ts';
import { sendText, steerLiveRun } from '../composer/index.ts';
import { remarksText, type Remark } from './remarks-text.ts';

export type RemarkedLine = Omit<Remark, 'words'>;

/** In the order in which they were added. */
const remarks = new Map<string, Remark>();
let bar: { element: HTMLElement; send: HTMLElement } | undefined;

const keyOf = ({ path, line, side }: RemarkedLine) => `${side}${line} ${path}`;
const inPane = <Found extends HTMLElement>(selector: string) =>
  document.querySelectorAll<Found>(`.side-body[data-tab='changes'] ${selector}`);

export function forgetRemarks() {
  drop([...remarks.values()]);
}

/** The line's remark as it stands under its row, when it has one. */
export function keptRemark(row: HTMLElement, line: RemarkedLine): HTMLElement[] {
  const remark = remarks.get(keyOf(line));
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
  field.value = remarks.get(keyOf(line))?.words ?? '';
  localize(field, () => t('work_remark_placeholder'), 'placeholder');
  const form = el('form', 'wd-remark');
  form.append(
    field,
    el('button', 'tiny-btn', () => t('work_remark_keep')),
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
    else if (event.key === 'Escape') close();
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  row.after(form);
  field.focus();
}

/** Hidden while there are no remarks. */
export function remarksBar(): HTMLElement {
  if (bar) return bar.element;
  const send: HTMLElement = button('primary', undefined, () => whileBusy(send, sendRemarks));
  const element = el('footer', 'wd-bar hidden');
  element.append(
    send,
    button('ghost', () => t('work_remarks_clear'), forgetRemarks),
  );
  bar = { element, send };
  return element;
}

function paintBar() {
  if (!bar) return;
  const n = remarks.size;
  bar.element.classList.toggle('hidden', !n);
  localize(bar.send, () => (n === 1 ? t('work_remark_send') : tf('work_remarks_send', { n })));
}

/** Without words the line has none any more. */
function keep(remark: Remark) {
  remarks.delete(keyOf(remark));
  if (remark.words) remarks.set(keyOf(remark), remark);
  paintBar();
}

/** One that was written anew meanwhile stays. */
function drop(some: Remark[]) {
  for (const remark of some) if (remarks.get(keyOf(remark)) === remark) remarks.delete(keyOf(remark));
  for (const note of inPane('.wd-kept')) if (!remarks.has(note.dataset.remark ?? '')) note.remove();
  paintBar();
}

async function sendRemarks() {
  for (const unfinished of inPane<HTMLFormElement>('.wd-remark')) unfinished.requestSubmit();
  const leaving = [...remarks.values()];
  if (!leaving.length) return;
  const message = remarksText(leaving, t('work_deleted'));
  const taken = state.run.busy ? await steerLiveRun(message) : (await sendText(message, message)).ok;
  if (taken) drop(leaving);
}
