// How a text of the interface reads in each language that is loaded, whoever says it.
import { GENERATED, MASTERS, type Words } from './lookup.ts';
import { compileTextTemplate, fillTemplate } from './text-templates.ts';

/** One set of keys, in all languages that were read so far. */
type Book = () => Iterable<Words>;

const books: Book[] = [() => [...Object.values(MASTERS), ...Object.values(GENERATED)]];
const known = new Map<string, Set<string>>();
/** What was loaded when they were found out. */
let searched: Words[] = [];

/** For words that aren't the window's own. */
export const addBook = (book: Book) => void books.push(book);

/**
 * Several where a word has more than one meaning. A name or a figure in it stays. What a person wrote reads like nothing
 * else. It looks through all words, once for each text.
 */
export function readingsOf(text: string): Set<string> {
  const loaded = books.map((book) => [...book()]);
  const all = loaded.flat();
  if (all.length !== searched.length || all.some((words, at) => words !== searched[at])) known.clear();
  searched = all;
  const readings = known.get(text) ?? new Set(loaded.flatMap((languages) => readingsIn(languages, text)));
  known.set(text, readings);
  return readings;
}

function readingsIn(languages: Words[], text: string): string[] {
  if (languages.length < 2) return [];
  const found = (key: string, word: string) => {
    const others = languages.flatMap((words) => words[key] || []);
    if (word === text) return others;
    return others.flatMap((other) => {
      const template = compileTextTemplate(word, other);
      return (template && fillTemplate(template, text)) ?? [];
    });
  };
  return languages.flatMap((words) =>
    Object.entries(words).flatMap(([key, word]) =>
      word === text || word.includes('{') ? found(key, word) : [],
    ),
  );
}
