// The working copy of a plain form: keeps what the owner has typed in its fields.
import { isSame, openCopy, type CopyPlace, type WorkingCopy } from './working-copy.ts';

type Entry = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/** A form's values by field name. */
export type Values = Record<string, unknown>;

/** An input that isn't a form field, such as a row of buttons. */
interface Choice {
  get(): unknown;
  set(value: unknown): void;
}

export interface Kept extends CopyPlace {
  /** The fields by the names under which they are kept. Leave out secrets, and what isn't saved, such as a search. */
  fields: Record<string, Entry | Choice>;
}

export type KeptFields = ReturnType<typeof keepFields>;

const forms = new WeakMap<Element, Pick<WorkingCopy<Values>, 'isBegun' | 'end'>>();

/** The working copies of all forms in `box`, and of `box` itself. */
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
  // other parts of the form may depend on the field
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
}

/** Starts the working copy. `form` must contain all fields, already filled with the stored values. */
export function keepFields(form: HTMLElement, { fields, ...place }: Kept) {
  const all = Object.entries(fields);
  const now = () => Object.fromEntries(all.map(([key, field]) => [key, read(field)]));
  let stood = now();
  /** The values when they were last compared with the working copy. */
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
  /** Fills in a record's values, but keeps unsaved changes. Call it after a new read or when a `select` got options. */
  function mergeRecord(record: Values = {}) {
    stood = { ...stood, ...record };
    const value = copy.mergeRecord(stood);
    fill(value);
    return value;
  }
  function saved(sent: Values, record = sent) {
    stood = record;
    const value = copy.saved(sent, record);
    fill(value);
    return value;
  }
  /** Notes the fields that have changed since the last call. Called at every input and click in the form. */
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
    mergeRecord,
    saved,
    /** Sends a form and empties it at once. If sending fails, the text returns, unless the owner has begun another. */
    sendAway(send: () => Promise<boolean>): Promise<boolean> {
      const sent = copy.sendAway(send);
      fill(copy.value());
      return sent;
    },
    /** Sends a form that stays open. Once `save` returns true, the sent values count as stored. */
    async save(save: () => Promise<boolean>): Promise<boolean> {
      const sent = now();
      const before = stood;
      const isDone = await copy.send(save);
      if (!isDone) return false;
      note(); // `save` may have emptied the form for the next entry
      const stays = Object.entries(now()).filter(([key, value]) => isSame(value, sent[key]));
      const record = { ...stood, ...Object.fromEntries(stays) };
      // The fields that the owner has edited again during the save, and for which somebody else's new value was read
      // meanwhile. These values are merged only after the save, so that they count as clashes: the owner hasn't seen
      // them, and would overwrite them unasked.
      const theirs = Object.entries(record).filter(([key, value]) =>
        [before, sent, now()].every((known) => !isSame(value, known[key])),
      );
      saved(sent, { ...record, ...Object.fromEntries(theirs.map(([key]) => [key, sent[key]])) });
      if (theirs.length) mergeRecord(Object.fromEntries(theirs));
      return true;
    },
  };
}
