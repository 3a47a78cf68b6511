// Small text functions for the whole page.
import { inOneLine, str } from '../../../shared/short-text.ts';

export { clip, paragraphs, str } from '../../../shared/short-text.ts';

/** The form in which names and searches are compared. */
export const normName = (value: unknown) => inOneLine(str(value).toLowerCase());

/** The part before the first dash, dot or bar: "Maya" of "Maya · Marketing". */
export function shortName(name: unknown): string {
  const whole = str(name);
  return whole.split(/\s[·•|—–-]\s/)[0]?.trim() || whole;
}

/** The initials of a name: one letter, or two for names in Latin letters. */
export function initials(name: unknown): string {
  const [first = '?', second = ''] = (shortName(name) || '?')
    .split(/\s+/)
    .map((word) => Array.from(word)[0] ?? '');
  const both = /[\u0590-\u08ff]/.test(first) || !/[a-z]/i.test(second) ? first : first + second;
  return both.toUpperCase();
}

/** A 32-bit FNV-1a hash, so that an agent gets the same colour and character everywhere. */
export function hashStr(text: string): number {
  let hash = 2166136261;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16777619);
  return hash >>> 0;
}

export const tint = (id: string) => `hsl(${hashStr(id) % 360} 24% 71%)`;

export const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));

export const enc = encodeURIComponent;

const markedWords: Record<string, (word: string) => string> = {
  '=': (word) => `\\b${word}\\b`,
  '^': (word) => `\\b${word}`,
};

/** Matches any of the words, also inside a longer one. "=" marks a whole word, "^" a word's start. */
export const anyWordOf = (words: readonly string[]) =>
  new RegExp(words.map((word) => markedWords[word[0]!]?.(word.slice(1)) ?? word).join('|'), 'i');
