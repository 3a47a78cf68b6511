// What an editor holds and nobody has stored yet, as one record of plain data on this computer: the next window goes on
// with it, and only a sign-out asks about it.
import {
  choicesWith,
  forgetChoices,
  storeChoice,
  storedChoice,
  storeWithRoomMade,
  TYPED_PREFIX,
  WORK_PREFIX,
} from '../shared/stored-choices.ts';
import type { RecordAddress } from '../../shared/records/screen.ts';
import { holdWork, releaseWork, type UnsavedWork } from '../shared/unsaved-work.ts';
import { isWordKey, t, type WordKey } from '../words/lookup.ts';

/** As the owner calls it, or the key of our own word for it: another window may speak another language. */
export type WorkName = WordKey | (() => string);

interface Work {
  name: WorkName;
  /** Of what was begun on a record that somebody else may delete. */
  at?: RecordAddress;
  value: unknown;
}

interface StoredName {
  name?: string;
  word?: string;
}

/** A file of a megabyte, written at every key, would hold up the next one. */
const TYPING_RESTS_MS = 400;

const keyOf = (id: string) => WORK_PREFIX + id;
const works = new Map<string, UnsavedWork>();
/** Changed since it was written. */
const due = new Map<string, Work>();
let rest: ReturnType<typeof setTimeout> | undefined;
let isAccountOver = false;

export const sayName = (name: WorkName) => (typeof name === 'string' ? t(name) : name());

export const nameToStore = (name: WorkName): StoredName => ({
  name: sayName(name),
  word: typeof name === 'string' ? name : undefined,
});

/** Another version may have stored no word, or one that we don't know. */
export const sayStoredName = ({ name, word = '' }: StoredName) => (isWordKey(word) ? t(word) : name);

/** Called with each change, and without a value once it is saved or may go. */
export function keepWork(id: string, { name, at, value }: Work) {
  if (value === undefined) return endWork(id);
  if (isAccountOver) return;
  due.set(id, { name, at, value });
  clearTimeout(rest);
  rest = setTimeout(writeWork, TYPING_RESTS_MS);
  hold(id, name, false);
}

/** Also before the window ends, when typing may not have rested yet. */
export function writeWork() {
  for (const [id, { name, at, value }] of due)
    hold(id, name, isWritten(keyOf(id), JSON.stringify({ ...nameToStore(name), at, value })));
  due.clear();
}

function hold(id: string, name: WorkName, isStored: boolean) {
  const before = works.get(id);
  const say = () => sayName(name);
  if (before?.isStored === isStored) return void (before.name = say);
  if (before) releaseWork(before);
  const work = { name: say, waits: true, isStored };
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

/** False when the storage is full or refused: the end of the window would lose it, and asks. */
function isWritten(key: string, text: string) {
  try {
    storeWithRoomMade(key, text);
    return true;
  } catch {
    return false;
  }
}

function stored(key: string): StoredName & Partial<Pick<Work, 'at' | 'value'>> {
  try {
    return JSON.parse(storedChoice(key) ?? '{}');
  } catch {
    return {}; // of another version
  }
}

const workAt = (id: string) => due.get(id) ?? stored(keyOf(id));

export const storedWork = <Value>(id: string) => workAt(id).value as Value | undefined;

export const recordOf = (id: string) => workAt(id).at;

/** The names of what an earlier window has left, and this one hasn't changed. */
export const storedWorkNames = () =>
  choicesWith(WORK_PREFIX).flatMap((key) =>
    works.has(key.slice(WORK_PREFIX.length)) ? [] : (sayStoredName(stored(key)) ?? []),
  );

export const storedWorkIds = () => [
  ...new Set([...due.keys(), ...choicesWith(WORK_PREFIX).map((key) => key.slice(WORK_PREFIX.length))]),
];

/** Nothing of the account may be written after it has ended, not even as its page goes. */
export function forgetWork() {
  isAccountOver = true;
  due.clear();
  forgetChoices(TYPED_PREFIX);
}
