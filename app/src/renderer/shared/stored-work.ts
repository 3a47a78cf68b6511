// What an editor holds and nobody has stored yet, as one record of plain data on this computer, beside the typed texts:
// the next window goes on with it, and only a sign-out asks about it.
import { choicesWith, storeChoice, storedChoice, storeWithRoomMade, WORK_PREFIX } from './stored-choices.ts';
import { holdWork, releaseWork, type UnsavedWork } from './unsaved-work.ts';

const keyOf = (id: string) => WORK_PREFIX + id;
const works = new Map<string, UnsavedWork>();

/** Called with each change, and without a value once it is saved or may go. */
export function keepWork(id: string, name: () => string, value?: unknown) {
  const before = works.get(id);
  if (value === undefined) {
    if (before) releaseWork(before);
    works.delete(id);
    return storeChoice(keyOf(id), null);
  }
  const isStored = isWritten(keyOf(id), JSON.stringify({ name: name(), value }));
  if (before?.isStored === isStored) return void (before.name = name);
  if (before) releaseWork(before);
  const work = { name, waits: true, isStored };
  works.set(id, work);
  holdWork(work);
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

function stored(key: string): { name?: string; value?: unknown } {
  try {
    return JSON.parse(storedChoice(key) ?? '{}');
  } catch {
    return {}; // of another version
  }
}

export const storedWork = <Value>(id: string) => stored(keyOf(id)).value as Value | undefined;

/** The names of what an earlier window has left, and this one hasn't changed. */
export const storedWorkNames = () =>
  choicesWith(WORK_PREFIX).flatMap((key) =>
    works.has(key.slice(WORK_PREFIX.length)) ? [] : (stored(key).name ?? []),
  );
