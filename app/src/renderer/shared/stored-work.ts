// What an editor holds and nobody has stored yet, as one record of plain data on this computer, beside the typed texts:
// the next window goes on with it, and only a sign-out asks about it.
import { storeChoice, storedChoice, storeWithRoomMade, TYPED_PREFIX } from './stored-choices.ts';
import { holdWork, releaseWork, type UnsavedWork } from './unsaved-work.ts';

const keyOf = (id: string) => `${TYPED_PREFIX}work|${id}`;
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
  if (before?.isStored === isStored) return;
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

export function storedWork<Value>(id: string): Value | undefined {
  try {
    return (JSON.parse(storedChoice(keyOf(id)) ?? '{}') as { value?: Value }).value;
  } catch {
    return undefined; // of another version
  }
}
