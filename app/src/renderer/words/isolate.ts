import { languageOf } from '../../shared/languages.ts';

/** Isolates a name, so that it keeps its own direction in a sentence of the other direction. */
export function inOwnDirection(value: string): string {
  return `\u2068${value.trim()}\u2069`;
}

/** Isolates a version number or an id, which is always read from left to right. */
export const isolate = (text: string) => `\u2066${text}\u2069`;

/** Matches figures such as "$470", "$۹٫۵۰", "20 GB" or "+972 52 123". */
const FIGURE = /^(?=.*[^\d.,])[-+~]?[$€£₪]?\s?\p{Nd}[\p{Nd}.,٫\s-]*([A-Za-z]{1,4}|[$€£₪¢])?$/u;

/** Whether right-to-left text would show the figure in the wrong order, such as "470$" or "GB 20". */
const wouldTurn = (figure: string, language: string) =>
  languageOf(language)?.script === 'arabic' || (language === 'he' && /^[-+~]|\p{Nd}\s/u.test(figure));

/**
 * The text that replaces a placeholder. Keeps figures in order in right-to-left text. If `next`, the text after the
 * placeholder, begins with a full stop, the value loses its own.
 */
export function asFilled(value: unknown, language: string, next = ''): string {
  const text = typeof value === 'number' && value >= 1000 ? value.toLocaleString(language) : String(value);
  if (FIGURE.test(text) && wouldTurn(text, language)) return isolate(text);
  return /^\.(?!\.)/.test(next) ? text.replace(/(?<!\.)\.(?=\u2069?$)/, '') : text;
}
