// All texts of the live team, in a table of their own: the main window's table has thousands of texts not needed here.
import { pluralOf, settleLanguage, wantedLanguage } from './language.ts';
import english from './en.json';

export type CanvasWord = Exclude<keyof typeof english, `${string}_one`>;
type Values = Record<string, string | number>;
type Table = Record<string, string>;

let table: Table = english;

/** Loads the texts in the page's language. Missing texts are shown in English. */
export async function loadWords() {
  const code = wantedLanguage();
  settleLanguage(code);
  if (code === 'en') return void (table = english);
  try {
    const { default: words } = (await import(`./${code}.json`)) as { default: Table };
    table = { ...english, ...words };
  } catch {
    table = english;
  }
}

/** The text for a key. A text with a number can have several forms: "agents" and, for 1, "agents_one". */
export function t(key: CanvasWord, values: Values = {}): string {
  const { n } = values;
  const counted = n === undefined ? undefined : table[`${key}_${pluralOf(Number(n))}`];
  return (counted ?? table[key] ?? key).replace(/\{(\w+)\}/g, (written, name: string) =>
    String(values[name] ?? written),
  );
}

/** The text for a key that is put together, such as "s_" and a status. */
export const tKey = (key: string) => t(key as CanvasWord);

/** Whether there is a text for a key that comes from the platform's data. */
export const hasWord = (key: string): key is CanvasWord => Object.hasOwn(english, key);
