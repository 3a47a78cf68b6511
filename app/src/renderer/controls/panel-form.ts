// A form inside a panel. It sends once, says what is missing or why it failed, and keeps what was typed.
import './panel-form.css';
import { button, type Words } from '../shared/element.ts';
import { h, type Child } from '../shared/h.ts';
import { begin, isUnderWay, sentFrom } from '../shared/under-way.ts';
import { t } from '../words/lookup.ts';
import { whileHeld } from './held-form.ts';
import { keptLine } from './kept-line.ts';
import { keepFields, type Kept } from './kept-fields.ts';
import { oneWrite, sayWhy } from './one-write.ts';
import { mayLeaveSent } from './open-dialog.ts';

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

interface Form {
  className: string;
  /** With a heading the form stands in a box; without, its button is in line with its fields. */
  heading?: Words;
  fields: Child;
  submit: Words;
  /** The field that keeps the form from being sent, and what it allows. */
  check?(): [Field, Words] | false;
  /** False when the owner would rather not. */
  send(): Promise<unknown>;
  /** The sentence for a failure, where the usual one says too little. */
  explain?(failure: unknown): string;
  /** Gives the form a Cancel button, and takes the focus when the form closes. */
  opener?: HTMLElement;
  /** Marks the save as `oneWrite` does for a setting. */
  marks?: boolean;
  /** What is begun in it is there again when the owner comes back. */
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
  const line = kept && keptLine(kept, kept.fill);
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
    // the sentence may have landed below the edge
    if (!heading) form.scrollIntoView({ block: 'nearest' });
  };

  async function sendOnce() {
    async function write() {
      let isSent = true;
      const isDone = await oneWrite(go, async () => (isSent = (await send()) !== false), { marks, explain });
      return isDone && isSent;
    }
    const hold = async () => (opener ? whileHeld(form, write) : whileOpen(write));
    const done = await (kept ? kept.save(hold) : hold());
    // nothing but the sentence stands below the button, so that no other one moves under the pointer
    if (!done && form.contains(document.activeElement))
      form.querySelector('.write-why')?.scrollIntoView({ block: 'nearest' });
  }

  /** The next entry may be typed meanwhile. */
  async function whileOpen<Answer>(write: () => Promise<Answer>) {
    const answered = begin(form, { isSent: true });
    return write().finally(answered);
  }

  async function cancel() {
    const answered = sentFrom(form);
    if (!answered) close();
    else if (await mayLeaveSent(answered)) remove(); // what is refused after all comes back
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

/** Empties the fields that still hold what was sent: the owner may have begun the next entry meanwhile. */
export async function sendAndClear(fields: Field[], send: () => Promise<unknown>) {
  const sent = fields.map(({ value }) => value);
  await send();
  for (const [at, field] of fields.entries()) if (field.value === sent[at]) field.value = '';
}
