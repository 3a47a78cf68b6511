import { languageOf } from '../../shared/languages.ts';

/** A Latin name in a Hebrew sentence keeps its own direction, and the other way round. */
export function isolated(value: string): string {
  return `\u2068${value.trim()}\u2069`;
}

/** A version number or an id reads from left to right in any sentence. */
export const isolate = (text: string) => `\u2066${text}\u2069`;

/** "$470", "$۹٫۵۰", "20 GB", "+972 52 123" */
const FIGURE = /^(?=.*[^\d.,])[-+~]?[$€£₪]?\s?\p{Nd}[\p{Nd}.,٫\s-]*([A-Za-z]{1,4}|[$€£₪¢])?$/u;

/** After Arabic letters any figure would change its order: "470$". After Hebrew ones, those of several parts do: "GB 20". */
const wouldTurn = (figure: string, language: string) =>
  languageOf(language)?.script === 'arabic' || (language === 'he' && /^[-+~]|\p{Nd}\s/u.test(figure));

/** What fills a placeholder. `next` is the text behind it: "until 26. Dez." brings the stop of its sentence along. */
export function asFilled(value: unknown, language: string, next = ''): string {
  const text = typeof value === 'number' && value >= 1000 ? value.toLocaleString(language) : String(value);
  if (FIGURE.test(text) && wouldTurn(text, language)) return isolate(text);
  return /^\.(?!\.)/.test(next) ? text.replace(/(?<!\.)\.(?=\u2069?$)/, '') : text;
}
