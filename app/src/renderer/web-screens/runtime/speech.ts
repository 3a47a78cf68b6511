// The texts of web screens in one language at a time: texts written in English in the code, words with a key, and
// English sentences from the platform. Load a language before drawing anything in it.
import { webScreenLanguage } from '../../../shared/languages.ts';
import { withKeysHere } from '../../shared/keys.ts';
import { wordsIfWritten } from '../../words/lookup.ts';
import { fillPlaceholders } from '../../words/text-templates.ts';
import { webScreenWords } from '../../words/web-screen-words.ts';
import { makeCopyMatcher, type CopyPack } from './copy-pack.ts';
import { buildEnglishTextIndex, englishTextTranslator } from './english-text.ts';
import { loadLocale, localeTables, lookupCopy } from './keyed-words.ts';

/** Loads the Hebrew texts of a folder: ``() => import('./words/he.json')``. */
export type ReadHebrew = () => Promise<{ default: CopyPack }>;

/** Values for the placeholders of a text: a record fills `{name}`, a list `{0}`. */
type Values = Readonly<Record<string, unknown>> | readonly unknown[];

export interface Speech {
  lang: string;
  /**
   * `say('Delete {0} contacts?', [count])` returns the text in the screen's language. Write the whole English sentence
   * in the call: it is collected from there for translation, and is its key. Add its Hebrew to `words/he.json` in the
   * screen's folder, or in `kit/` if another folder says the same text.
   */
  say(english: string, values?: Values): string;
  /** A word with a key of `locales/`. */
  t(key: string, values?: Values): string;
  /** Translates an English sentence from the platform. Returns it unchanged if no translation is known. */
  localizeError(sentence: string): string;
}

const hebrewOf = new Map<ReadHebrew, CopyPack | undefined>();
/** For each language, the English texts with their translations. */
const packs = new Map<string, CopyPack>([['en', {}]]);
const speeches = new Map<string, Speech>();

/** Registers the Hebrew texts of a folder. They are loaded by the next `loadSpeech`, and only for Hebrew. */
export function speakHebrewOf(read: ReadHebrew) {
  if (!hebrewOf.has(read)) hebrewOf.set(read, undefined);
}

/** Loads the texts of a language, which may be any language tag. Texts that can't be loaded are shown in English. */
export async function loadSpeech(tag: string): Promise<Speech> {
  const lang = webScreenLanguage(tag);
  try {
    await Promise.all([loadLocale(lang), lang === 'he' ? loadHebrew() : loadPack(lang)]);
  } catch (failure) {
    console.error(`The texts of "${lang}" were not loaded`, failure);
  }
  return speechOf(lang);
}

/** The texts of a language, in English as long as `loadSpeech` hasn't loaded them. */
export function speechOf(tag: string): Speech {
  const lang = webScreenLanguage(tag);
  const speech = speeches.get(lang) ?? makeSpeech(lang);
  speeches.set(lang, speech);
  return speech;
}

async function loadHebrew() {
  const missing = [...hebrewOf].filter(([, texts]) => !texts);
  if (!missing.length) return;
  await Promise.all(missing.map(async ([read]) => hebrewOf.set(read, (await read()).default)));
  learn('he', Object.assign({}, ...hebrewOf.values()));
}

async function loadPack(lang: string) {
  if (!packs.has(lang)) learn(lang, await wordsIfWritten(() => webScreenWords.copy(lang)));
}

/** Adds translations. Each English text is also added as its own translation into English. */
function learn(lang: string, pack: CopyPack) {
  packs.set(lang, pack);
  for (const english of Object.keys(pack)) packs.get('en')![english] = english;
}

function makeSpeech(lang: string): Speech {
  const texts = () => packs.get(lang) ?? {};
  let translator: { of: CopyPack; translate(sentence: string): string | undefined } | undefined;

  function makeTranslator(pack: CopyPack) {
    const translateEnglishText = englishTextTranslator(buildEnglishTextIndex(localeTables), pack);
    const match = makeCopyMatcher(pack);
    return {
      of: pack,
      translate: (sentence: string) => translateEnglishText(sentence, lang) || match(sentence),
    };
  }

  return {
    lang,
    say(english, values) {
      const pack = texts();
      const text = withKeysHere((Object.hasOwn(pack, english) && pack[english]) || english);
      return values ? fillPlaceholders(text, values, lang) : text;
    },
    t(key, values) {
      const text = lookupCopy(lang, key);
      return values ? fillPlaceholders(text, values, lang) : text;
    },
    localizeError(sentence) {
      if (lang === 'en') return sentence;
      if (translator?.of !== texts()) translator = makeTranslator(texts());
      return translator.translate(sentence) || sentence;
    },
  };
}
