// The words of a making screen. The platform's own keys keep their prefix in the tables: "w:studio.stop",
// "c:Awaiting signature", "a:avatarCopy.title".
import type { Words } from '../../../words/lookup.ts';
import { wordTable } from '../../host/index.ts';
import english from './words/en.json';

const kitWords = wordTable(english, (language) => import(`./words/${language}.json`));
export const { t } = kitWords;

type Values = Record<string, string | number | undefined>;
type Behind<Prefix extends string, Key> = Key extends `${Prefix}${infer Rest}` ? Rest : never;

/**
 * The words of a screen over those of the kit and the window. `T` takes a whole key; `W`, `C` and `A` put their prefix
 * before it. All fill "{name}" from their values; a placeholder without a value stays as written.
 */
export function screenWords<Own extends string>(
  english: Record<Own, string>,
  read: (language: string) => Promise<{ default: Words }>,
) {
  const words = wordTable(english, read, kitWords);
  type Key = Parameters<typeof words.t>[0];

  return {
    words,
    T: words.t,
    W: (key: Behind<'w:', Key>, values?: Values) => words.t(`w:${key}` as Key, values),
    A: (key: Behind<'a:', Key>, values?: Values) => words.t(`a:${key}` as Key, values),
    /** The key is the English sentence, which also stands for a missing row. */
    C: (sentence: string, values?: Values) => words.t(`c:${sentence}` as Key, values).replace(/^c:/, ''),
  };
}
