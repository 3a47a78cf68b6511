// Stores the platform's latest answers in the page's local storage. When something else has to be stored there and the
// storage is full, `storeWithRoomMade` deletes all these answers.
import { ANSWERS_PREFIX, storedChoice, storedList, storedValue } from '../../shared/stored-choices.ts';

/** In characters: a single answer of `ONE_ANSWER` or more isn't stored, and all stored answers share `ALL_ANSWERS`. */
export const ONE_ANSWER = 400_000;
const ALL_ANSWERS = 2_000_000;

/** The stored entries with their sizes, the longest unused first. */
type Uses = [entry: string, size: number][];
const USES = `${ANSWERS_PREFIX}uses`;

export function storedAnswer(key: string): unknown {
  return storedValue(ANSWERS_PREFIX + key);
}

/** Stores an answer's JSON, or nothing if `text` is empty or too long. The older answer is removed in any case. */
export function storeAnswer(key: string, text: string) {
  dropAnswer(key);
  if (!text || text.length >= ONE_ANSWER) return;

  const entry = ANSWERS_PREFIX + key;
  const size = entry.length + text.length;
  const uses = readUses();
  const isWritten = () => write(entry, text) && write(USES, JSON.stringify([...uses, [entry, size]]));
  while (uses.reduce((sum, [, other]) => sum + other, size) > ALL_ANSWERS || !isWritten()) {
    const [oldest] = uses.shift() ?? [entry];
    write(oldest, null);
    if (oldest === entry) return void write(USES, null);
  }
}

export function dropAnswer(key: string) {
  const entry = ANSWERS_PREFIX + key;
  if (storedChoice(entry) === null) return;
  write(entry, null);
  write(USES, JSON.stringify(readUses().filter(([other]) => other !== entry)));
}

const readUses = (): Uses => storedList(USES);

/** Writes an entry, or removes it if `text` is null. Returns false if the storage is full or can't be used. */
function write(entry: string, text: string | null) {
  try {
    if (text === null) localStorage.removeItem(entry);
    else localStorage.setItem(entry, text);
    return true;
  } catch {
    return false;
  }
}
