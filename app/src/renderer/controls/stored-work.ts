// Stores the unsaved work of editors as plain data. The next window continues with this work, so the owner is asked
// about it only before a sign-out, which deletes it, or if it couldn't be stored when the window closes.
import {
  choicesWith,
  forgetChoices,
  storeChoice,
  storedValue,
  storeWithRoomMade,
  TYPED_PREFIX,
  WORK_PREFIX,
} from '../shared/stored-choices.ts';
import type { RecordAddress } from '../../shared/records/screen.ts';
import { holdWork, releaseWork, type UnsavedWork } from '../shared/unsaved-work.ts';
import { isWordKey, t, type WordKey } from '../words/lookup.ts';

/**
 * The name shown for the work: a key of the app's texts, so that it can be shown in another language later, or a
 * function that returns the name.
 */
export type WorkName = WordKey | (() => string);

interface Work {
  name: WorkName;
  /** The address of the record, if somebody else may delete it. */
  at?: RecordAddress;
  value: unknown;
}

interface StoredName {
  name?: string;
  word?: string;
}

/** Changes are stored only after a pause in typing: storing a large text at each key would delay the next key. */
const TYPING_RESTS_MS = 400;

const keyOf = (id: string) => WORK_PREFIX + id;
const works = new Map<string, UnsavedWork>();
/** Changes that aren't stored yet, by the id of their work. */
const due = new Map<string, Work>();
let rest: ReturnType<typeof setTimeout> | undefined;
let isAccountOver = false;

export const sayName = (name: WorkName) => (typeof name === 'string' ? t(name) : name());

const nameToStore = (name: WorkName): StoredName => ({
  name: sayName(name),
  word: typeof name === 'string' ? name : undefined,
});

/**
 * The stored name in the current language. If another version of the app stored no key or an unknown one, the name is
 * shown as it was stored.
 */
const sayStoredName = ({ name, word = '' }: StoredName) => (isWordKey(word) ? t(word) : name);

/** Stores an editor's work. Call it at each change, and without a value once the work is saved or discarded. */
export function keepWork(id: string, { name, at, value }: Work) {
  if (value === undefined) return endWork(id);
  if (isAccountOver) return;
  due.set(id, { name, at, value });
  clearTimeout(rest);
  rest = setTimeout(writeWork, TYPING_RESTS_MS);
  hold(id, name, false);
}

/** Stores all changes without waiting for a pause in the typing. Also called before the window closes. */
export function writeWork() {
  for (const [id, { name, at, value }] of due)
    hold(id, name, isWritten(keyOf(id), JSON.stringify({ ...nameToStore(name), at, value })));
  due.clear();
}

function hold(id: string, name: WorkName, isStored: boolean) {
  const before = works.get(id);
  const say = () => sayName(name);
  if (before?.outlivesWindow === isStored) return void (before.name = say);
  if (before) releaseWork(before);
  const work = { name: say, outlivesScreens: true, outlivesWindow: isStored };
  works.set(id, work);
  holdWork(work);
}

export function endWork(id: string) {
  const before = works.get(id);
  if (before) releaseWork(before);
  works.delete(id);
  due.delete(id);
  storeChoice(keyOf(id), null);
}

/** Stores the text. Returns false if that fails: the owner is then asked about the work before the window closes. */
function isWritten(key: string, text: string) {
  try {
    storeWithRoomMade(key, text);
    return true;
  } catch {
    return false;
  }
}

const stored = (key: string): StoredName & Partial<Pick<Work, 'at' | 'value'>> => Object(storedValue(key));

const workAt = (id: string) => due.get(id) ?? stored(keyOf(id));

export const storedWork = <Value>(id: string) => workAt(id).value as Value | undefined;

export const recordOf = (id: string) => workAt(id).at;

/** The names of unsaved work that earlier windows left and that the owner hasn't edited in this one. */
export const storedWorkNames = () =>
  choicesWith(WORK_PREFIX).flatMap((key) =>
    works.has(key.slice(WORK_PREFIX.length)) ? [] : (sayStoredName(stored(key)) ?? []),
  );

export const storedWorkIds = () => [
  ...new Set([...due.keys(), ...choicesWith(WORK_PREFIX).map((key) => key.slice(WORK_PREFIX.length))]),
];

/** Deletes all unsaved work at a sign-out. Nothing is stored afterwards, not even when the page closes. */
export function forgetWork() {
  isAccountOver = true;
  due.clear();
  forgetChoices(TYPED_PREFIX);
}
