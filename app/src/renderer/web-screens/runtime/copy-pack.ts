// A pack maps English texts to one language: {"{count} contacts": "{count} Kontakte"}. `say` looks a text up as it stands
// in the code; the matcher finds one that is filled already.
import { fillPlaceholders } from './fill-placeholders.ts';

export type CopyPack = Record<string, string>;

interface Pattern {
  whole: RegExp;
  names: string[];
  text: string;
}

const PLACEHOLDER = /\{(\w+)\}/;

/** Matches a whole text in which something stands at each placeholder. Nothing for a text without any. */
export function compileTextTemplate(english: string, text: string): Pattern | undefined {
  const pieces = english.split(PLACEHOLDER);
  if (pieces.length === 1) return undefined;
  const source = pieces.map((piece, at) =>
    at % 2 ? '([^]+?)' : piece.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'),
  );
  return { whole: new RegExp(`^${source.join('')}$`), names: pieces.filter((_, at) => at % 2), text };
}

/** The text with what stands at its placeholders. Nothing when it is another one. */
export function fillTemplate({ whole, names, text }: Pattern, given: string): string | undefined {
  const found = whole.exec(given);
  return found
    ? fillPlaceholders(text, Object.fromEntries(names.map((name, at) => [name, found[at + 1]])))
    : undefined;
}

/** Nothing for a text that the pack doesn't know, or that it leaves as it is. White space around it stays. */
export function makeCopyMatcher(pack: CopyPack): (text: string | null | undefined) => string | undefined {
  const weightOf = (english: string) => english.replace(/\{\w+\}/g, '').length;
  const patterns = Object.keys(pack)
    .toSorted((one, other) => weightOf(other) - weightOf(one))
    .flatMap((english) => compileTextTemplate(english, pack[english] ?? '') ?? []);

  return (text) => {
    const given = text?.trim() ?? '';
    if (!text || !/[a-z]/i.test(given)) return undefined;
    const result =
      Object.hasOwn(pack, given) && !PLACEHOLDER.test(given) ? pack[given] : firstFilled(patterns, given);
    return result === undefined || result === given ? undefined : text.replace(given, () => result);
  };
}

function firstFilled(patterns: Pattern[], given: string): string | undefined {
  for (const pattern of patterns) {
    const filled = fillTemplate(pattern, given);
    if (filled !== undefined) return filled;
  }
  return undefined;
}
