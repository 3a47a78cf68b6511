/**
 * Recognises a line that a program has written in another form: a task that is marked as done, for example, or a
 * payment with its date the other way round and a further field.
 */
import { inTurns } from '../foundation/in-turns.ts';

/**
 * Two lines are alike if the words that they share have at least this part of the shorter line's letters, and at least
 * `FEWEST` letters.
 */
const SHARE = 0.7;
const FEWEST = 7;
/** A line is looked up by this many of its rarest words. Words as short as `TOO_SHORT` don't count. */
const TOO_SHORT = 2;
const WORDS_FOR_FINDING = 3;
/** At most this many lines are remembered for the same word. */
const MOST_ALIKE = 10;
/** Lines are read as Latin-1, in which the bytes of all but the English letters are `\x80` to `\xff`. */
const WORD = /[\w\x80-\xff]+/g;

export type FindAlike = (line: string) => string | undefined;

interface Entry {
  line: string;
  words: string[];
  /** The number of letters and digits in all words. */
  length: number;
}

export const wordsOf = (line: string) => new Set(line.match(WORD));

/** Returns a function that finds the line among `lines` that is most like a given one; undefined if none is. */
export async function finderOfAlike(lines: Iterable<string>): Promise<FindAlike> {
  const entries: Entry[] = [];
  const counts = new Map<string, number>();
  await inTurns(lines, (line) => {
    const words = [...wordsOf(line)];
    for (const word of words) counts.set(word, (counts.get(word) ?? 0) + 1);
    entries.push({ line, words, length: lengthOf(words) });
  });
  const byWord = new Map<string, Entry[]>();
  await inTurns(entries, (entry) => {
    const words = entry.words.filter(({ length }) => length > TOO_SHORT);
    words.sort((a, b) => counts.get(a)! - counts.get(b)!);
    for (const word of words.slice(0, WORDS_FOR_FINDING)) {
      const known = byWord.get(word) ?? [];
      if (known.length < MOST_ALIKE) known.push(entry);
      byWord.set(word, known);
    }
  });
  return (line) => {
    let [found, most]: [string | undefined, number] = [undefined, SHARE];
    const words = byWord.size ? wordsOf(line) : new Set<string>();
    const length = lengthOf(words);
    for (const word of words)
      for (const entry of byWord.get(word) ?? []) {
        const shared = lengthOf(entry.words.filter((each) => words.has(each)));
        const share = shared < FEWEST ? 0 : shared / Math.min(length, entry.length);
        if (share >= most) [found, most] = [entry.line, share];
      }
    return found;
  };
}

/** The `lines` that aren't like any of the `others`. */
export async function withoutAlike(lines: string[], others: string[]): Promise<string[]> {
  const alike = await finderOfAlike(others.length ? lines : []);
  const found = new Set<string | undefined>();
  await inTurns(others, (other) => found.add(alike(other)));
  return lines.filter((line) => !found.has(line));
}

function lengthOf(words: Iterable<string>): number {
  let length = 0;
  for (const word of words) length += word.length;
  return length;
}
