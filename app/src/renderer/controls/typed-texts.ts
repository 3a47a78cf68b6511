// What the owner has typed and nobody has taken yet. It waits, also on the disk, under the place and the field where it
// was typed, and is given back once that field is drawn again as it was. Every screen and panel has this by itself: only
// what may be forgotten says so, with `data-passing`, and a plain field that holds a key with `data-secret`.
import { onPress } from '../shared/presses.ts';
import {
  choicesWith,
  forgetChoices,
  storeChoice,
  storedChoice,
  storeWithRoomMade,
  TYPED_PREFIX,
  WORK_PREFIX,
} from '../shared/stored-choices.ts';
import { holdWork, releaseWork, type UnsavedWork } from '../shared/unsaved-work.ts';
import { lookupLanguage, t } from '../words/lookup.ts';
import { isPassing, namesIn, readsLike, WRITTEN, type Field } from './field-names.ts';
import { followActs, isAnswer, leadsOn, onlyShows, standingWith } from './owner-acts.ts';
import { nameToStore, sayName, sayStoredName, type WorkName } from './stored-work.ts';
import { isSameText, isStoring, looksSecret, routeOf, wordsSent } from './typed-rules.ts';

interface Typed {
  /** What stood there before. */
  from: string;
  /** What has been sent from there since: the owner has written on, or the next one. */
  sent?: string;
  text: string;
  /** In which its field had its name. */
  language: string;
}

/** What a press may send. */
interface AtHand {
  name: string;
  text: string;
  /** As it is kept: its view may have put the field in order since. */
  kept?: string;
  field?: Field;
  /** In the same row or form, where it may go out within a longer text. */
  isBeside: boolean;
}

/** What the owner has pressed since they last typed, or else where they typed. */
interface Press {
  /** Those that it may send, take or give up. */
  fields: Field[];
  /** Once this has gone, they were sent or given up. */
  form?: Element | null;
  /** It may take a text into its own view, such as a tag; a form's button or Enter surely does. */
  takes?: 'perhaps' | 'surely';
  givesUp?: boolean;
}

interface Act {
  place?: Place;
  texts: AtHand[];
}

/** What a call took with it that was refused, or whose answer never came. */
interface Failed extends Act {
  /** Its view has looked, and the platform has done it. */
  isFound?: boolean;
}

interface Place {
  id: string;
  /** By the names of their fields. */
  texts: Map<string, Typed>;
  /** Of those, the fields that are drawn. */
  fields: Map<string, Field>;
  name: WorkName;
  work: UnsavedWork;
}

const SECRET = '[data-secret], [autocomplete*=password], [autocomplete=one-time-code]';
/** Of an editor that keeps its whole work itself. */
const HELD = '[data-kept]';
/** It shows an earlier answer until the fresh one comes, which may hold something newer than the owner's text. */
const REMEMBERED = '[data-remembered]';
const STORE_AFTER_MS = 300;
const LOOK_AFTER_MS = 200;
const MOST_GIVEN = 5;

const places = new Map<string, Place>();
/** By the box that each has in the page, the latest last. */
const open = new Map<HTMLElement, Place>();
/** How a field stood when the owner came to it, and its name then: a heading may follow what is typed. */
interface Before {
  value: string;
  sent?: string;
  name: string;
  language: string;
  record: string;
}
const before = new WeakMap<Field, Before>();
const touched = new Set<Field>();
const due = new Set<Place>();
/** Texts whose field went in the present turn. */
const gone = new Map<Typed, { place: Place; name: string; field: Field }>();
let press: Press = { fields: [] };
let isGivingBack = false;
let isAccountOver = false;
/** Since the last press: a view may fill a field again once it has read, but one that refuses a text is let be. */
let given = new WeakMap<Field, number>();

/** From now on the place keeps what is typed in `root`, and in the dialogs over it. The answer is called at its leave. */
export function keepTyped(root: HTMLElement, id: string, name: WorkName): () => void {
  const place = places.get(id) ?? storedPlace(id, name);
  places.set(id, place);
  open.set(root, place);
  requestAnimationFrame(giveBack);
  return () => {
    review();
    endGone();
    // drawn with something else by now, it was taken in another form: as a number, or by somebody else
    for (const [field, name] of namesIn(root, cameWith)) {
      const typed = place.texts.get(name);
      if (!typed || place.fields.has(name) || !field.value.trim()) continue;
      if (!stoodBefore(typed, field) || (given.get(field) ?? 0) >= MOST_GIVEN) forget(place, name);
    }
    place.fields.clear();
    open.delete(root);
  };
}

/** True while something stands in the box that the owner has typed there and nobody has taken. */
export const holdsTyped = (box: Element) =>
  [...touched].some((field) => box.contains(field) && !isPassing(field) && isChanged(field));

function isChanged(field: Field) {
  const { value, sent } = before.get(field) ?? {};
  const now = field.value.trim();
  // a form is emptied for the next one once its text was sent
  return now !== (sent ?? value)?.trim() && !(sent !== undefined && !now);
}
const stoodBefore = ({ from, sent }: Typed, { value }: Field) =>
  [from.trim(), sent?.trim()].includes(value.trim());
/** Before the owner wrote anything. A form that was just drawn anew may hold what they have written. */
const cameWith = (field: Field) =>
  touched.has(field)
    ? before.get(field)!.value
    : ([...gone.keys()].find(({ text }) => text === field.value)?.from ?? field.value);
const isKept = (field: Field) =>
  field.matches(WRITTEN) && !isPassing(field) && !field.matches(SECRET) && !field.closest(HELD);

/** Its view keeps the text itself from now on. */
export function takeTyped(field: Field) {
  const place = placeOf(field);
  if (place && touched.has(field)) forget(place, before.get(field)!.name);
  noteFrom(field, field.value);
}

function storedPlace(id: string, name: WorkName): Place {
  const texts = new Map(storedTexts(TYPED_PREFIX + id)?.texts);
  const work = { name: () => sayName(name), waits: true, isStored: true };
  const place = { id, texts, fields: new Map(), name, work };
  if (texts.size) holdWork(place.work);
  return place;
}

interface Stored extends ReturnType<typeof nameToStore> {
  texts: [string, Typed][];
}

function storedTexts(key: string): Stored | undefined {
  try {
    return JSON.parse(storedChoice(key) ?? 'null') ?? undefined;
  } catch {
    return undefined; // of another version
  }
}

/** The names of the places whose texts an earlier window has left, and this one hasn't opened. */
export const storedTypedNames = () =>
  choicesWith(TYPED_PREFIX)
    .filter((key) => !key.startsWith(WORK_PREFIX) && !places.has(key.slice(TYPED_PREFIX.length)))
    .flatMap((key) => sayStoredName(storedTexts(key) ?? {}) ?? []);

/** For the whole window: dialogs know what was typed in them also where no place keeps it. */
export function followTyping() {
  const hear = (type: string, run: (event: Event) => void) =>
    document.addEventListener(type, run, { capture: true, passive: true });
  const ofField = (run: (field: Field) => unknown) => (event: Event) => {
    const field = event.target as Field;
    if (field.matches('textarea, input')) run(field);
  };
  hear('focusin', ofField(noteBefore));
  hear('input', ofField(noteTyped));
  hear('pointerdown', () => void (given = new WeakMap()));
  const actAt = followSending();
  hear('focusin', ofField(actAt));
  hear(
    'input',
    ofField((field) => field === document.activeElement && actAt(field)),
  );
  onPress((control) => {
    const part = control ?? document.activeElement!;
    notePress(part, !control);
    if (!leadsOn(part)) actAt(part);
  });
  hear(
    'close',
    ({ target }) => (target as Element).matches('dialog:not(.web-dialog)') && forgetIn(target as Element),
  );
  window.addEventListener('pagehide', storeDue);
  let isLookDue = false;
  new MutationObserver((changes) => {
    if (!touched.size && ![...open.values()].some(({ texts }) => texts.size)) return;
    review();
    if (changes.some(bringsField)) giveBack();
    else if (!isLookDue) {
      // a heading or a value may have come; but a reply that streams in changes the page with every frame
      isLookDue = true;
      setTimeout(() => {
        isLookDue = false;
        giveBack();
      }, LOOK_AFTER_MS);
    }
    endGone();
  }).observe(document.body, { childList: true, subtree: true, attributeFilter: ['data-remembered'] });
}

const bringsField = ({ addedNodes }: MutationRecord) =>
  [...addedNodes].some(
    (node) => node instanceof Element && (node.matches(WRITTEN) || !!node.querySelector(WRITTEN)),
  );

function noteBefore(field: Field) {
  review();
  giveBack(); // its view may have been there all the time, and only shows it now
  if (!touched.has(field) || !isChanged(field)) noteFrom(field, field.value);
}

function noteFrom(field: Field, value: string, nameOf = naming()) {
  const name = nameOf(field);
  before.set(field, { value, name, language: lookupLanguage(), record: recordOf(field) });
}

function noteTyped(field: Field) {
  if (!boxOf(field)) return; // the message box keeps its own
  if (!before.has(field)) noteFrom(field, '');
  touched.add(field);
  if (!isGivingBack) press = { fields: fieldsWith(field) }; // what was given up before has nothing to do with this
  const place = placeOf(field);
  const { name, value, sent, language } = before.get(field)!;
  if (!place || !name || !isKept(field)) return;
  if (!isChanged(field) || looksSecret(field.value)) forget(place, name);
  else {
    place.fields.set(name, field);
    change(place, name, { from: value, sent, text: field.value, language });
  }
}

/** By Enter, the control is what has the focus. */
function notePress(control: Element, isEnter: boolean) {
  if (isAnswer(control)) {
    if (control.matches('dialog.confirm-dialog :is(.danger, .primary)')) press.givesUp = true;
    return;
  }
  press = {
    // a question about what is open asks for all of it
    fields: leadsOn(control) ? [...touched] : fieldsWith(control),
    form: onlyShows(control) ? undefined : control.closest('form, [role=form], dialog'),
    takes: onlyShows(control) ? undefined : isEnter || isSubmit(control) ? 'surely' : 'perhaps',
    givesUp: control.textContent.trim() === t('cancel'),
  };
}

const isSubmit = (control: Element) =>
  control instanceof HTMLButtonElement && control.type === 'submit' && !!control.form;

function fieldsWith(control: Element) {
  const box = boxOf(control);
  const standsWith = box ? standingWith(control, box) : () => false;
  return [...touched].filter((field) => boxOf(field) === box && standsWith(field));
}

/** What was typed there went with the owner's own word: sent, or given up. */
function forgetIn(box: Element) {
  for (const field of touched) {
    const place = box.contains(field) && placeOf(field);
    const { name } = before.get(field)!;
    // one that closed with its place tells so a frame later, when the owner may be back already
    if (place && place.fields.get(name) === field) forget(place, name);
    if (box.contains(field)) touched.delete(field);
  }
}

/** Only what the owner does beside a text, or at least in its place, can send it. */
function followSending() {
  let act: Act = { texts: [] };
  const failed = new Map<unknown, Failed>();
  const note = followActs(act, ({ place, texts }, call, isDone) => {
    const { name, values } = call;
    const found = name === 'settleWrite' && failed.get(values[0]);
    if (found) {
      found.isFound = true;
      failed.delete(values[0]);
      return settle(found);
    }
    const sent: Failed = { place, texts: isStoring(call) ? takenAlong(texts, values) : [] };
    if (!sent.texts.length) return;
    if (isDone) return settle(sent);
    failed.set(routeOf(values).path, sent);
    bringBack(sent);
  });
  return (part: Element) => {
    if (isAnswer(part)) return;
    if (boxOf(part) || part.matches('textarea, input')) act = { place: placeOf(part), texts: textsAt(part) };
    // it may lead elsewhere, and the view that goes stores what stood in it
    else act = { ...act, texts: act.texts.map((one) => ({ ...one, isBeside: false })) };
    note(act);
  };
}

function textsAt(control: Element): AtHand[] {
  const box = boxOf(control);
  if (!box) return [];
  const texts = placeOf(control)?.texts;
  const standsWith = standingWith(control, box);
  const fields = [...touched].filter((field) => boxOf(field) === box && isChanged(field));
  const shown = fields.map((field) => {
    const { name } = before.get(field)!;
    return { name, text: field.value, kept: texts?.get(name)?.text, field, isBeside: standsWith(field) };
  });
  const others = [...(texts ?? [])].filter(([name]) => !shown.some((one) => one.name === name));
  return [...shown, ...others.map(([name, { text }]) => ({ name, text, kept: text, isBeside: false }))];
}

/** A call that the platform, or this computer, has carried out took these texts with it. */
function settle({ place, texts }: Act) {
  for (const { name, text, kept, field } of texts) {
    const typed = place?.texts.get(name);
    const shown = place?.fields.get(name) ?? field; // its view may have drawn it anew
    const own = shown && before.get(shown);
    if (own?.name === name) before.set(shown!, { ...own, sent: text });
    if (!typed) continue;
    if (typed.text === kept) forget(place!, name);
    else change(place!, name, { ...typed, sent: text });
  }
}

function takenAlong(texts: AtHand[], values: unknown[]) {
  if (!texts.length) return [];
  const { isThere, isWhole } = wordsSent(values);
  const beside = texts.filter(({ isBeside }) => isBeside);
  const isSent = beside.some(({ text }) => isThere(text));
  return texts.filter(({ text, isBeside }) =>
    isBeside
      ? // a date, an amount or a phone number may have left in another form than it was typed in
        isThere(text) || (isSent && !/\p{L}/u.test(text))
      : // the same words may wait for somebody else
        isWhole(text) && !beside.some((one) => isSameText(one.text, text)),
  );
}

/** Its form has closed, or was emptied, before the platform refused it or never answered. */
function bringBack(sent: Failed) {
  const { place, texts } = sent;
  for (const { name, text, kept, field, isBeside } of texts) {
    const own = field && before.get(field);
    const isAway = () => !place?.texts.has(name) && !(field?.isConnected && field.value.trim());
    if (!place || !own || kept === undefined || !isBeside || !isAway()) continue;
    // the view may do so itself, or show it with another try
    setTimeout(() => {
      if (isAccountOver || sent.isFound || !isAway() || isShown(place, text)) return;
      change(place, name, { from: own.value, sent: own.sent, text, language: own.language });
      giveBack();
    }, LOOK_AFTER_MS);
  }
}

/** Outside its own field. */
function isShown(place: Place, text: string) {
  const root = [...open].find(([, one]) => one === place)?.[0];
  return [...(root ? [root] : []), ...dialogsOf(place)].some((box) =>
    wordsSent([box.textContent]).isThere(text),
  );
}

/** The fields may have been emptied, filled anew or taken away by their own view. */
function review() {
  const nameOf = naming();
  for (const place of open.values())
    for (const [name, field] of place.fields) {
      const own = before.get(field)!;
      const isGivenUp = press.givesUp && press.fields.includes(field);
      if (!field.isConnected) {
        place.fields.delete(name);
        touched.delete(field);
        const typed = place.texts.get(name);
        if (typed) gone.set(typed, { place, name, field });
      } else if (recordOf(field) !== own.record || isOfAnother(field, place.texts.get(name)?.text, nameOf)) {
        // one field for all records, such as the reply beside a list of conversations
        if (isGivenUp) forget(place, name);
        place.fields.delete(name);
        touched.delete(field);
        noteFrom(field, field.value, nameOf);
      } else if (!isChanged(field)) {
        // the same field may by now belong to another record
        if (isGivenUp || nameOf(field) === own.name) forget(place, name);
        place.fields.delete(name);
      }
    }
  for (const field of touched) if (!field.isConnected) touched.delete(field);
}

/** A form that has gone after its own button was sent or given up, unless it was only drawn anew. */
function endGone() {
  for (const [typed, { place, name, field }] of gone) {
    const isOver = press.givesUp || press.form?.isConnected === false;
    if (isOver && press.fields.includes(field) && !place.fields.has(name) && place.texts.get(name) === typed)
      forget(place, name);
  }
  gone.clear();
}

/** Its field was drawn anew at once, without it. */
function isTaken(typed: Typed) {
  const { place, field } = gone.get(typed) ?? {};
  if (!place || !press.fields.includes(field!)) return false;
  return press.givesUp || press.takes === 'surely' || (!!press.takes && isShown(place, typed.text));
}

/** Its view has filled it with something else, and stands under another name. */
const isOfAnother = (field: Field, typed: string | undefined, nameOf: Naming) =>
  isChanged(field) && field.value !== typed && nameOf(field) !== before.get(field)!.name;

function giveBack() {
  let next: { field: Field; text: string } | undefined;
  for (const [root, place] of open) {
    if (place.texts.size <= place.fields.size) continue;
    for (const box of [root, ...dialogsOf(place)]) {
      const names = namesIn(box, cameWith);
      translateNames(place, [...names.values()]);
      for (const [field, name] of names) {
        const typed = place.texts.get(name);
        if (!typed || place.fields.has(name) || !isKept(field)) continue;
        const isThere = field.value === typed.text;
        if (!isThere && !stoodBefore(typed, field)) continue;
        if (!isThere && field !== document.activeElement && field.closest(REMEMBERED)) continue;
        if (!isThere && isTaken(typed)) {
          forget(place, name);
          continue;
        }
        const times = given.get(field) ?? 0;
        if (!isThere && (next || times >= MOST_GIVEN)) continue;
        if (!isThere) {
          given.set(field, times + 1);
          next = { field, text: typed.text };
        }
        const { from, sent, language } = typed;
        before.set(field, { value: from, sent, name, language, record: recordOf(field) });
        place.fields.set(name, field);
        touched.add(field);
      }
    }
  }
  if (!next) return;
  type(next.field, next.text);
  queueMicrotask(giveBack); // a form in React takes in one change before it hears of another
}

/** What was typed before the owner changed the language waits under a name of the other one. */
function translateNames(place: Place, names: string[]) {
  const language = lookupLanguage();
  for (const [earlier, typed] of place.texts) {
    if (typed.language === language || place.fields.has(earlier)) continue;
    const name = names.find((one) => !place.texts.has(one) && readsLike(one, earlier));
    if (!name) continue;
    change(place, earlier);
    change(place, name, { ...typed, language });
  }
}

/** As the owner would, also for React, which has put a setter of its own over the browser's. */
function type(field: Field, text: string) {
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')!.set!.call(field, text);
  isGivingBack = true;
  field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  isGivingBack = false;
  // some take a text only once it is complete
  if (document.activeElement !== field) field.dispatchEvent(new FocusEvent('focusout', { bubbles: true }));
}

// places and names

/** A dialog belongs to the place that was opened last. */
const dialogsOf = (place: Place) =>
  [...open.values()].at(-1) === place ? document.querySelectorAll<HTMLElement>('dialog[open]') : [];

const boxOf = (part: Element) =>
  [...open.keys()].find((root) => root.contains(part)) ?? part.closest('dialog');

function placeOf(part: Element): Place | undefined {
  const root = [...open.keys()].find((one) => one.contains(part));
  return root ? open.get(root) : part.closest('dialog') ? [...open.values()].at(-1) : undefined;
}

function recordOf(field: Field) {
  const { id, record } = field.closest<HTMLElement>('[data-id], [data-record]')?.dataset ?? {};
  return id || record || '';
}

type Naming = ReturnType<typeof naming>;

/** For one turn: all fields of a box get their names together. */
function naming() {
  const known = new Map<Element | null, Map<Field, string>>();
  return function nameOf(field: Field) {
    const box = boxOf(field);
    const names = known.get(box) ?? namesIn(box, cameWith);
    known.set(box, names);
    return names.get(field) ?? '';
  };
}

// keeping

/** Nothing of the account may be written after it has ended, not even as its page goes. */
export function forgetTyped() {
  isAccountOver = true;
  forgetChoices(TYPED_PREFIX);
}

function forget(place: Place, name: string) {
  place.fields.delete(name);
  if (place.texts.has(name)) change(place, name);
}

function change(place: Place, name: string, typed?: Typed) {
  if (typed) place.texts.set(name, typed);
  else place.texts.delete(name);
  if (place.texts.size) holdWork(place.work);
  else releaseWork(place.work);
  if (!due.size) setTimeout(storeDue, STORE_AFTER_MS);
  due.add(place);
}

function storeDue() {
  if (isAccountOver) return;
  for (const { id, texts, name, work } of due) {
    if (!texts.size) storeChoice(TYPED_PREFIX + id, null);
    else
      try {
        storeWithRoomMade(
          TYPED_PREFIX + id,
          JSON.stringify({ ...nameToStore(name), texts: [...texts] } satisfies Stored),
        );
      } catch {
        releaseWork(work); // the storage is full: the end of the window would lose it
        work.isStored = false;
        holdWork(work);
      }
  }
  due.clear();
}
