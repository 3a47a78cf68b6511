// Remembers the secrets that the captured pages have shown, and hides them in all later texts, in any way of writing.
import { escapeHtml } from '../../shared/short-text.ts';
import { isDistinctive, isKey } from './secret-names.ts';

export const REDACTED = '[redacted]';

const inJson = (text: string) => JSON.stringify(text).slice(1, -1);

/** The ways in which texts, markup, addresses and programs write the same secret. */
function spellingsOf(text: string): string[] {
  // a page may contain half of a character, which `encodeURIComponent` refuses
  const sent = encodeURIComponent(text.toWellFormed());
  // forms also encode characters that addresses don't, such as "!"
  const inForm = new URLSearchParams({ '': text }).toString().slice(1);
  const written = [text, escapeHtml(text), inJson(text), inJson(escapeHtml(text))];
  return [...new Set([...written, sent, sent.replace(/%20/g, '+'), inForm])];
}

/** Returns the end of a secret that begins at `at`; -1 if the secret isn't there. */
type End = (text: string, at: number) => number;

/** If a text has this many letters of a long secret, the rest is hidden too, even if it is written in another way. */
const ENOUGH = 200;

function endOfWhole(secret: string): End {
  const beginning = secret.slice(0, ENOUGH);
  return (text, at) => (text.startsWith(beginning, at) ? Math.min(at + secret.length, text.length) : -1);
}

const KEY = /[\w+/=.~-]*/y;

function endOfKey(secret: string): End {
  const beginning = secret.slice(0, 16);
  return (text, at) => {
    if (!text.startsWith(beginning, at)) return -1;
    KEY.lastIndex = at;
    return at + KEY.exec(text)![0].length;
  };
}

/** Finds a secret that is cut at the end of a text, if so many of its letters are left that they identify it. */
function endOfBeginning(secret: string): End | [] {
  // the beginning may be an ordinary word, as in "Password2024!"
  const lengths = Array.from({ length: Math.min(secret.length, ENOUGH) }, (_, at) => at);
  const least = lengths.find((length) => length >= 8 && isDistinctive(secret.slice(0, length)));
  if (!least) return [];
  return (text, at) => {
    const left = text.length - at;
    return left >= least && left < secret.length && secret.startsWith(text.slice(at)) ? text.length : -1;
  };
}

/** No secret is shorter than this. */
const SHORTEST = 6;

const known = new Set<string>();
/** Maps the first letters of known secrets to functions that find where such a secret ends in a text. */
const ends = new Map<string, End[]>();
/** A quick first check whether a secret may begin with these letters. It rules out nearly all places of a text. */
const mayBegin = new Uint8Array(1 << 16);
const signOf = (text: string, at: number) =>
  (text.charCodeAt(at) ^ (text.charCodeAt(at + 1) << 4) ^ (text.charCodeAt(at + 2) << 8)) & 0xffff;

function remember(secret: string) {
  known.add(secret);
  const all = isKey(secret)
    ? [{ text: secret, end: endOfKey(secret) }]
    : [
        ...spellingsOf(secret).map((text) => ({ text, end: endOfWhole(text) })),
        ...[endOfBeginning(secret)].flat().map((end) => ({ text: secret, end })),
      ];
  for (const { text, end } of all) {
    const beginning = text.slice(0, SHORTEST);
    mayBegin[signOf(text, 0)] = 1;
    ends.set(beginning, [...(ends.get(beginning) ?? []), end]);
  }
}

/** Hides these secrets in all later texts. Returns the ordinary words among them, to hide only in their page's data. */
export function hideEverywhere(secrets: string[]): string[] {
  const areOrdinary = (secret: string) => !isKey(secret) && !isDistinctive(secret);
  for (const secret of secrets) if (!known.has(secret) && !areOrdinary(secret)) remember(secret);
  return secrets.filter(areOrdinary);
}

/** Hides the secrets that were given to `hideEverywhere`. */
export function withoutShown(text: string): string {
  let [rest, end] = ['', 0];
  for (let at = 0; known.size && at <= text.length - SHORTEST; at++) {
    if (!mayBegin[signOf(text, at)]) continue;
    const own = ends.get(text.slice(at, at + SHORTEST))?.map((endOf) => endOf(text, at)) ?? [];
    const farthest = Math.max(...own);
    if (farthest < at) continue;
    rest += text.slice(end, at) + REDACTED;
    end = farthest;
    at = end - 1;
  }
  return rest + text.slice(end);
}

const literal = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');

/** Hides secrets that are ordinary words. Only for data of the page that showed them, to spare all other texts. */
export function withoutWords<Value>(value: Value, words: string[]): Value {
  if (!words.length) return value;
  const restOf = ({ length }: string) => (length > ENOUGH ? `[^]{0,${length - ENOUGH}}` : '');
  const any = words.flatMap(spellingsOf).map((text) => literal(text.slice(0, ENOUGH)) + restOf(text));
  const pattern = new RegExp(`(?<![\\p{L}\\d])(?:${any.join('|')})(?![\\p{L}\\d])`, 'gu');
  const read = (one: unknown): unknown => {
    if (typeof one === 'string') return one.replace(pattern, REDACTED);
    if (Array.isArray(one)) return one.map(read);
    if (typeof one !== 'object' || one === null) return one;
    return Object.fromEntries(Object.entries(one).map(([name, own]) => [name, read(own)]));
  };
  return read(value) as Value;
}
