// The working copy of a plain form: its fields are the draft.
import { isSame, openCopy, type CopyPlace, type WorkingCopy } from './working-copy.ts';

type Entry = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/** What stands in a form, by the names of its fields. */
export type Values = Record<string, unknown>;

/** What isn't a field of the browser's, such as a row of buttons. */
interface Choice {
  get(): unknown;
  set(value: unknown): void;
}

export interface Kept extends CopyPlace {
  /** By the names under which they are kept. Leave out secrets, and what isn't saved with the form, such as a search. */
  fields: Record<string, Entry | Choice>;
}

export type KeptFields = ReturnType<typeof keepFields>;

const forms = new WeakMap<Element, Pick<WorkingCopy<Values>, 'isBegun' | 'end'>>();

/** Of the forms in a dialog, or of itself. */
export const copiesKeptIn = (box: Element) =>
  [box, ...box.querySelectorAll('[data-kept]')].flatMap((form) => forms.get(form) ?? []);

export const hasBegunIn = (box: Element) => copiesKeptIn(box).some((copy) => copy.isBegun());

const isEntry = (field: Entry | Choice): field is Entry => field instanceof HTMLElement;
const isTick = (entry: Entry): entry is HTMLInputElement => /^(checkbox|radio)$/.test(entry.type);

function read(field: Entry | Choice): unknown {
  if (!isEntry(field)) return field.get();
  return isTick(field) ? field.checked : field.value;
}

function write(field: Entry | Choice, value: unknown) {
  if (isSame(read(field), value)) return;
  if (!isEntry(field)) return field.set(value);
  if (isTick(field)) field.checked = value === true;
  else field.value = String(value);
  // its view may follow it
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
}

/** `form` holds all of the fields, which have what stands there now. */
export function keepFields(form: HTMLElement, { fields, ...place }: Kept) {
  const all = Object.entries(fields);
  const now = () => Object.fromEntries(all.map(([key, field]) => [key, read(field)]));
  let stood = now();
  /** As the fields were last seen. */
  let noted = stood;
  let isFilling = false;
  const copy = openCopy<Values>(place, stood, (value) => {
    if (form.isConnected) fill(value);
    else copy.leave();
  });
  fill(copy.value());

  function fill(value: Values) {
    isFilling = true;
    for (const [key, field] of all) write(field, value[key]);
    isFilling = false;
    noted = now();
  }
  /** The record was read again, or a choice has its options now: what the owner has begun stays over it. */
  function over(record: Values = {}) {
    stood = { ...stood, ...record };
    const value = copy.over(stood);
    fill(value);
    return value;
  }
  function saved(sent: Values, record = sent) {
    stood = record;
    const value = copy.saved(sent, record);
    fill(value);
    return value;
  }
  /** Only what has changed since: a press of "Cancel" ends the copy, and a choice may wait for its options. */
  function note() {
    if (isFilling) return;
    const next = now();
    const changed = Object.entries(next).filter(([key, value]) => !isSame(value, noted[key]));
    noted = next;
    if (changed.length) copy.change({ ...copy.value(), ...Object.fromEntries(changed) });
  }
  copy.onEnd(() => (noted = now()));
  for (const type of ['input', 'change', 'click']) form.addEventListener(type, note);
  form.dataset.kept = '';
  forms.set(form, copy);
  return {
    ...copy,
    fill,
    change(value: Values) {
      copy.change(value);
      fill(value);
    },
    over,
    saved,
    /** For one that is empty at once for the next. What isn't sent stands there again, unless that is begun. */
    sendAway(send: () => Promise<boolean>): Promise<boolean> {
      const sent = copy.sendAway(send);
      fill(copy.value());
      return sent;
    },
    /** For a form that stays: once `save` answers true, what it sent is stored, whether it still stands there or not. */
    async save(save: () => Promise<boolean>): Promise<boolean> {
      const sent = now();
      const isDone = await copy.send(save);
      if (!isDone) return false;
      note(); // it may have been emptied for the next one
      const stays = Object.entries(now()).filter(([key, value]) => isSame(value, sent[key]));
      saved(sent, { ...stood, ...Object.fromEntries(stays) });
      return true;
    },
  };
}
