// The texts of a screen, of a panel, or of parts that several screens share (a kit): a JSON file for each language. The
// English one defines the keys.
import { asFilled } from './isolate.ts';
import {
  isWordKey,
  lookupLanguage,
  t as windowWord,
  wordsIfWritten,
  type WordKey,
  type Words,
} from './lookup.ts';

type Values = Record<string, string | number | undefined>;

export interface WordTable<Key extends string> {
  /** Fills "{name}" and "{{name}}" from `values`. A placeholder without a value stays as it is. */
  t(key: Key, values?: Values): string;
  /** Like `t`, but returns children for `h`, so that a node can replace a placeholder. */
  tNodes(key: Key, values: Record<string, Node | string | number>): (Node | string)[];
  /** Whether there is a text for a key that was built from outside data. */
  has(key: string): key is Key;
  /** Loads a language once, by default the app's. If that fails, English is shown. */
  load(language?: string): Promise<void>;
}

/** Matches a placeholder and a "$" before it, which belongs to the placeholder's amount. */
const PLACEHOLDER = /(\$?\{\{\w+\}\}|\$?\{\w+\})/;

/**
 * `read` is always ``(language) => import(`./words/${language}.json`)``, so that a new language needs only its file. A
 * key is looked up here, then in `kit`, then in the window's texts; each time in the owner's language, then in English.
 * An empty text counts as missing.
 */
export function wordTable<Own extends string, Kit extends string = WordKey>(
  english: Record<Own, string>,
  read: (language: string) => Promise<{ default: Words }>,
  kit?: WordTable<Kit>,
): WordTable<Own | Kit | WordKey> {
  type Key = Own | Kit | WordKey;
  const tables = new Map<string, Words>([['en', english]]);

  function word(key: Key): string {
    const own = tables.get(lookupLanguage())?.[key] || english[key as Own];
    return own || (kit ? kit.t(key as Kit) : windowWord(key as WordKey));
  }

  function pieces(key: Key, values: Record<string, Node | string | number | undefined>) {
    const filled = (piece: string, next?: string) => {
      const value = values[piece.replace(/[${}]/g, '')];
      const sign = piece.startsWith('$') ? '$' : '';
      if (value == null) return piece;
      if (typeof value === 'object') return sign ? [sign, value] : value;
      return asFilled(`${sign}${value}`, lookupLanguage(), next);
    };
    return word(key)
      .split(PLACEHOLDER)
      .flatMap((piece, at, all) => (at % 2 ? filled(piece, all[at + 1]) : piece));
  }

  async function loadOwn(language: string) {
    if (tables.has(language)) return;
    try {
      tables.set(language, await wordsIfWritten(() => read(language)));
    } catch (failure) {
      console.error(`The words of "${language}" were not loaded`, failure);
    }
  }

  return {
    t: (key, values) => (values ? pieces(key, values).join('') : word(key)),
    tNodes: pieces,
    has: (key): key is Key => Object.hasOwn(english, key) || (kit ? kit.has(key) : isWordKey(key)),
    load: async (language = lookupLanguage()) =>
      void (await Promise.all([loadOwn(language), kit?.load(language)])),
  };
}
