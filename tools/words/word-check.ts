/** Checks translations for faults other than a wrong meaning. `npm test` runs this for all tables and languages. */
import { languageOf, type Script } from '../../app/src/shared/languages.ts';
import { familiesOf, languages, textsOf, wordsOf, type Words } from './families.ts';
import sameAsEnglish from './same-as-english.json' with { type: 'json' };

/** For each language, the texts that it writes just like English. */
const alike: Record<string, string[]> = sameAsEnglish;

const placeholder = /\{\{\w+\}\}|\{\w+\}/g;
const directionMark = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/;
/** A shortcut inside direction marks. Among right-to-left letters "Ctrl + /" would read "/ + Ctrl" without them. */
const isolatedKeys = /\u2066(Ctrl[^\u2066-\u2069]*)\u2069/g;

const scripts: Record<Script, RegExp> = {
  latin: /\p{Script=Latin}/gu,
  hebrew: /\p{Script=Hebrew}/gu,
  arabic: /\p{Script=Arabic}/gu,
  cyrillic: /\p{Script=Cyrillic}/gu,
  devanagari: /\p{Script=Devanagari}/gu,
  han: /\p{Script=Han}/gu,
  japanese: /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu,
  hangul: /\p{Script=Hangul}/gu,
};
/** A hyphen between a Hebrew letter and a name, a figure or a placeholder. */
const hyphen = /\p{Script=Hebrew}-[\w{]/u;
/** A word in Latin letters, without the full stop of a sentence that ends in it. */
const latinWord = /[A-Za-z](?:[\w.-]*\w)?/g;

/** Names that all languages but Hebrew write in Latin letters. */
const latinName = /^(webhooks?|Claude|Instagram|Facebook|Google|TikTok|Reels)$/i;

const strangers: Record<string, [letters: RegExp, whose: string]> = {
  ar: [/[یک]/, 'Persian'],
  fa: [/[يك]/, 'Arabic'],
  ur: [/[يك]/, 'Arabic'],
};

/** What is wrong with a translation, or "". Latin words in `hebrew` are names, which every language may keep. */
export function faultOf(language: string, english: string, hebrew: string, text: string): string {
  if (!text.trim()) return 'it is empty';
  const differs = sameInBoth.find(([, of]) => String(of(english)) !== String(of(text)));
  if (differs) return `${differs[0]} differ: ${JSON.stringify(differs[1](english))} in English`;
  if (directionMark.test(text.replace(isolatedKeys, '$1'))) return 'it has a direction mark';
  const [letters, whose] = strangers[language] ?? [];
  if (letters?.test(text)) return `it has the ${whose} letter ${letters.exec(text)?.[0]}`;
  if (language === 'he' && hyphen.test(text)) return 'it has a hyphen where a maqaf (־) belongs';
  if (language === 'he' || alike[language]?.includes(text)) return '';

  const names = new Set(hebrew.match(latinWord));
  const isName = (word: string) => names.has(word) || /[A-Z\d].*[A-Z\d]/.test(word) || latinName.test(word);
  const plain = text.replace(placeholder, ' ');
  const rest = plain.replace(latinWord, (word) => (isName(word) ? ' ' : word));
  const severalWords = /\p{L}[^\p{L}]* [^\p{L}]*\p{L}/u.test(plain);
  if (text === english && severalWords && /\p{L}/u.test(rest)) return 'it is still English';
  const own = rest.match(scripts[languageOf(language)?.script ?? 'latin'])?.length ?? 0;
  if (own * 2 < (rest.match(/\p{L}/gu)?.length ?? 0)) return 'most of its letters are of another script';
  return '';
}

const sameInBoth: [what: string, of: (text: string) => string[]][] = [
  ['the placeholders', (text) => (text.match(placeholder) ?? []).sort()],
  ['the line breaks', (text) => text.match(/\n/g) ?? []],
  ['the emoji at its start', (text) => [/^\p{Extended_Pictographic}?/u.exec(text)?.[0] ?? '']],
  ['the blanks at its ends', (text) => [/^\s*/.exec(text)?.[0] ?? '', /\s*$/.exec(text)?.[0] ?? '']],
];

/**
 * Maps the beginning of some keys to the message of a fault: a language has to translate all texts with such keys or
 * none.
 */
const wholeLists: Record<string, string> = { 'phone.': 'Incomplete phone sign-in copy' };

function incompleteLists(english: Words, words: Words, language: string): string[] {
  const sizeOf = (texts: Words, list: string) =>
    Object.keys(texts).filter((key) => key.startsWith(list)).length;
  return Object.entries(wholeLists).flatMap(([list, fault]) => {
    const [has, needs] = [sizeOf(words, list), sizeOf(english, list)];
    return has && has < needs ? [`${fault}: ${language}`] : [];
  });
}

/** A missing translation is a fault only in Hebrew, which is written with the English. Other languages follow later. */
export function faultsOf(root: string): string[] {
  return familiesOf(root).flatMap((family) => {
    const hebrew = wordsOf(family, 'he');
    const place = (language: string, key: string) => `${family.name}, ${language}, ${key}`;
    const unknown = (language: string, words: Words, texts = family.english) =>
      Object.keys(words)
        .filter((key) => !Object.hasOwn(texts, key))
        .map((key) => `${place(language, key)}: there is no such key in English`);
    return [
      ...Object.keys(family.english)
        .filter((key) => !Object.hasOwn(hebrew, key))
        .map((key) => `${place('he', key)}: it is missing`),
      ...unknown('notes', wordsOf(family, 'notes')),
      ...languages.flatMap((language) => {
        const words = wordsOf(family, language);
        const texts = textsOf(family, language);
        const wrong = Object.entries(words).flatMap(([key, text]) => {
          const english = texts[key];
          const fault = english === undefined ? '' : faultOf(language, english, hebrew[key] ?? '', text);
          return fault ? [`${place(language, key)}: ${fault} (${text})`] : [];
        });
        return [...unknown(language, words, texts), ...incompleteLists(texts, words, language), ...wrong];
      }),
    ];
  });
}
