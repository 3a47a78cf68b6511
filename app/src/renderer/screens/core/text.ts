// Turns texts of agents and of the platform into plain lines without markup.
import { serverMs, type PlatformTime } from '../../shared/platform-time.ts';

/** Web and e-mail addresses. `noMarks` leaves them unchanged: an underscore in them isn't markup. */
const ADDRESS = /(https?:\/\/[^\s"'<>)\]}\\*`]+|[\w.+-]+@[\w-]+(?:\.[\w-]+)+)/;
const TAG = /<[^>]+>/g;
const ADDRESS_IN_BRACKETS = /<((?:https?:\/\/|[\w.+-]+@)[^<>\s]+)>/g;

const noMarks = (text: string) =>
  text
    .split(ADDRESS)
    .map((piece, at) => (at % 2 ? piece : piece.replace(/[#*_`>|~]/g, '')))
    .join('');

const withoutTags = (text: string) => text.replace(ADDRESS_IN_BRACKETS, ' $1 ').replace(TAG, ' ');

/** The text on one line, without markup. */
export const plain = (text: string | undefined) =>
  noMarks(withoutTags(text ?? ''))
    .replace(/\s+/g, ' ')
    .trim();

export const keepLines = (text: string | undefined) =>
  noMarks(withoutTags(text ?? ''))
    .replace(/[ \t]+/g, ' ')
    .replace(/\n(?:\s*\n){2,}/g, '\n\n')
    .trim();

/** The text on one line. Empty if a dot joins two of its words, as in the name of an internal tool. */
export function readable(text: string | undefined) {
  const line = plain(text);
  return /[a-z_]+\.[a-z_]+/.test(line) ? '' : line;
}

/** A time of the platform in milliseconds; the current time if it can't be read. */
export const at = (time: PlatformTime) => serverMs(time) || Date.now();

/** The owner's words in the form in which the platform takes them. */
export const asSent = (words: string) => words.replace(/\r\n?/g, '\n').trim();
