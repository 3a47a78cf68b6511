/** Finds out which of many texts, such as names, are in a file. */
import { inTurns } from '../foundation/in-turns.ts';
import { JOURNALS } from './databases.ts';
import { contentOf } from './packed-content.ts';

/** Texts are looked up by this many bytes at their beginning. Shorter texts aren't found. */
const BEGINNING = 4;

/**
 * Returns a function that finds those of the texts that are in a file, in its journals or packed in it. It goes through
 * the file only once, as there may be thousands of texts. Each character of a text stands for one byte, as in Latin-1.
 */
export function finderOf(texts: Iterable<string>): (path: string) => Promise<Set<string>> {
  let sorted: ReturnType<typeof sortedByBeginning> | undefined;
  return async (path) => {
    const { wanted, lengths, isFirst, longest } = await (sorted ??= sortedByBeginning(texts));
    const found = new Set<string>();
    for (const part of path && wanted.size ? ['', ...JOURNALS] : []) {
      let bytes = Buffer.of();
      for await (const piece of contentOf(path + part)) {
        bytes = Buffer.concat([bytes.subarray(-longest), piece]); // a text may begin in the piece before
        const all = bytes.toString('latin1');
        for (let at = 0; at <= bytes.length - BEGINNING; at++) {
          if (!isFirst[bytes[at]!]) continue;
          for (const length of lengths.get(bytes.readInt32LE(at)) ?? []) {
            const text = all.slice(at, at + length);
            if (wanted.has(text)) found.add(text);
          }
        }
      }
    }
    return found;
  };
}

async function sortedByBeginning(texts: Iterable<string>) {
  const wanted = new Set<string>();
  /**
   * Maps the beginning that some texts share, as a number, to the lengths of these texts. The names of a camera's
   * photos differ only at the end.
   */
  const lengths = new Map<number, Set<number>>();
  const isFirst = new Uint8Array(256);
  let longest = 1;
  await inTurns(texts, (text) => {
    if (text.length < BEGINNING) return;
    const bytes = Buffer.from(text, 'latin1');
    const beginning = bytes.readInt32LE();
    wanted.add(text);
    lengths.set(beginning, (lengths.get(beginning) ?? new Set()).add(text.length));
    isFirst[bytes[0]!] = 1;
    longest = Math.max(longest, text.length);
  });
  return { wanted, lengths, isFirst, longest };
}
