// A form inside a panel. A double click sends it once. It says what is missing or why it failed, and keeps the input.
import './panel-form.css';
import { button, type Words } from '../shared/element.ts';
import { h, type Child } from '../shared/h.ts';
import { markUnderWay, isUnderWay, sentFrom } from '../shared/under-way.ts';
import { t } from '../words/lookup.ts';
import { whileLocked } from './locked-form.ts';
import { earlierChangesNote } from './earlier-changes-note.ts';
import { keepFields, type Kept } from './kept-fields.ts';
import { oneWrite, sayWhy } from './one-write.ts';
import { mayLeaveSent } from './open-dialog.ts';

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

interface Form {
  className: string;
  /** With a heading the form stands in a box; without a heading its button stands beside its fields. */
  heading?: Words;
  fields: Child;
  submit: Words;
  /** Returns the first invalid field and a text that explains what it accepts. */
  check?(): [Field, Words] | false;
  /** Sends the form. Return false if the owner cancelled. */
  send(): Promise<unknown>;
  /** Returns the text for a failure, if the usual one says too little. */
  explain?(failure: unknown): string;
  /** The button that opened the form. With it the form has a "Cancel" button, and returns the focus when it closes. */
  opener?: HTMLElement;
  /** Whether a mark shows that the form was saved or has failed, as settings do. */
  marks?: boolean;
  /** Keeps unfinished input for the next time the form is opened. */
  keeps?: Kept;
}

export function panelForm({
  className,
  heading,
  fields,
  submit,
  check,
  send,
  explain,
  opener,
  marks = false,
  keeps,
}: Form) {
  const go = h('button', { type: 'submit', class: Boolean(heading) && 'primary' }, submit);
  const actions = h('.form-actions', opener && button('', () => t('cancel'), cancel), go);
  const form = h(
    'form.panel-form',
    { class: className, noValidate: true, 'aria-label': heading, dataset: { writeRow: '' } },
    heading && h('h3', heading),
    fields,
    actions,
  );
  form.classList.add(heading ? 'boxed' : 'in-line');

  const kept = keeps && keepFields(form, keeps);
  const line = kept && earlierChangesNote(kept, kept.fill);
  if (line && heading) actions.before(line);
  else if (line) form.append(line);

  function forgetRefusal() {
    const refused = form.querySelector('[aria-invalid]');
    if (!refused) return;
    refused.ariaInvalid = null;
    sayWhy(go, null);
  }
  form.oninput = forgetRefusal;
  form.onsubmit = (event) => {
    event.preventDefault();
    if (go.ariaDisabled || isUnderWay(go)) return;
    forgetRefusal();
    const [field, allowed] = check?.() || [];
    if (!field || !allowed) return void sendOnce();
    field.ariaInvalid = 'true';
    field.focus();
    sayWhy(go, allowed);
    // the explanation may be below the visible part
    if (!heading) form.scrollIntoView({ block: 'nearest' });
  };

  async function sendOnce() {
    async function write() {
      let isSent = true;
      const isDone = await oneWrite(go, async () => (isSent = (await send()) !== false), { marks, explain });
      return isDone && isSent;
    }
    const hold = async () => (opener ? whileLocked(form, write) : whileOpen(write));
    const done = await (kept ? kept.save(hold) : hold());
    // scrolls to the explanation of the failure, which may be out of sight
    if (!done && form.contains(document.activeElement))
      form.querySelector('.write-why')?.scrollIntoView({ block: 'nearest' });
  }

  /** Sends without locking the fields: the owner may type the next entry meanwhile. */
  async function whileOpen<Answer>(write: () => Promise<Answer>) {
    const answered = markUnderWay(form, { isSent: true });
    return write().finally(answered);
  }

  async function cancel() {
    const answered = sentFrom(form);
    if (!answered) close();
    else if (await mayLeaveSent(answered)) remove(); // the working copy stays, so that a refused entry can be restored
  }

  function close() {
    kept?.end();
    remove();
  }

  function remove() {
    if (form.contains(document.activeElement)) opener?.focus({ preventScroll: true });
    form.remove();
  }

  return { form, go, actions, close, kept };
}

export function focusFirstField(form: HTMLElement) {
  form.scrollIntoView({ block: 'nearest' });
  form.querySelector<HTMLElement>('input, textarea, select, button')?.focus();
}

/** Empties the fields once they were sent, except those that the owner has changed since. */
export async function sendAndClear(fields: Field[], send: () => Promise<unknown>) {
  const sent = fields.map(({ value }) => value);
  await send();
  for (const [at, field] of fields.entries()) if (field.value === sent[at]) field.value = '';
}
