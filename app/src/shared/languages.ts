export type Script =
  'latin' | 'hebrew' | 'arabic' | 'cyrillic' | 'devanagari' | 'han' | 'japanese' | 'hangul';

/** All facts about a language. How to add a language: docs/words.md. */
interface Language {
  code: string;
  /** The language's name in the language itself. */
  name: string;
  /** A longer form of `name`, shown where there is room for it. */
  longName?: string;
  english: string;
  /** Further words by which a search finds the language. */
  search: string;
  script: Script;
  /** The likely currency of people who speak the language, used as a default. */
  currency: string;
  /** The full stop that ends a sentence, if it isn't ".". */
  stop?: string;
}

// prettier-ignore
const rows = [
  { code: 'en', name: 'English', english: 'English', search: 'אנגלית', script: 'latin', currency: 'USD' },
  { code: 'he', name: 'עברית', english: 'Hebrew', search: 'ivrit', script: 'hebrew', currency: 'ILS' },
  { code: 'ar', name: 'العربية', english: 'Arabic', search: 'ערבית', script: 'arabic', currency: 'USD' },
  { code: 'es', name: 'Español', english: 'Spanish', search: 'ספרדית', script: 'latin', currency: 'EUR' },
  { code: 'fr', name: 'Français', english: 'French', search: 'france צרפתית', script: 'latin', currency: 'EUR' },
  { code: 'de', name: 'Deutsch', english: 'German', search: 'גרמנית', script: 'latin', currency: 'EUR' },
  { code: 'pt-br', name: 'Português (BR)', longName: 'Português (Brasil)', english: 'Brazilian Portuguese', search: 'brazil פורטוגזית', script: 'latin', currency: 'BRL' },
  { code: 'ru', name: 'Русский', english: 'Russian', search: 'רוסית', script: 'cyrillic', currency: 'RUB' },
  { code: 'it', name: 'Italiano', english: 'Italian', search: 'איטלקית', script: 'latin', currency: 'EUR' },
  { code: 'nl', name: 'Nederlands', english: 'Dutch', search: 'holland netherlands הולנדית', script: 'latin', currency: 'EUR' },
  { code: 'pl', name: 'Polski', english: 'Polish', search: 'פולנית', script: 'latin', currency: 'PLN' },
  { code: 'tr', name: 'Türkçe', english: 'Turkish', search: 'טורקית', script: 'latin', currency: 'TRY' },
  { code: 'zh', name: '中文', english: 'Chinese', search: 'mandarin סינית', script: 'han', currency: 'CNY', stop: '。' },
  { code: 'ja', name: '日本語', english: 'Japanese', search: 'יפנית', script: 'japanese', currency: 'JPY', stop: '。' },
  { code: 'ko', name: '한국어', english: 'Korean', search: 'קוריאנית', script: 'hangul', currency: 'KRW' },
  { code: 'hi', name: 'हिन्दी', english: 'Hindi', search: 'הינדי', script: 'devanagari', currency: 'INR', stop: '।' },
  { code: 'fa', name: 'فارسی', english: 'Persian', search: 'farsi פרסית', script: 'arabic', currency: 'USD' },
  { code: 'ur', name: 'اردو', english: 'Urdu', search: 'אורדו', script: 'arabic', currency: 'PKR', stop: '۔' },
] as const satisfies Language[];

export type LanguageCode = (typeof rows)[number]['code'];

/** All languages, in the order of the window's language pickers. */
export const LANGUAGES: readonly Language[] = rows;

export const languageOf = (code: string) => LANGUAGES.find((one) => one.code === code);

/** The order of languages in business screens' pickers, by number of speakers. Others come last. */
const firstInScreens = 'en zh hi es fr ar pt-br ru ur de ja fa tr ko it nl pl he'.split(' ');

export const SCREEN_LANGUAGES = [...new Set([...firstInScreens, ...LANGUAGES.map(({ code }) => code)])].map(
  (code) => {
    const language = languageOf(code)!;
    return { ...language, label: language.longName ?? language.name };
  },
);

export const isRightToLeft = (code: string) => /hebrew|arabic/.test(languageOf(code)?.script ?? '');
export const writingDirection = (code: string): 'ltr' | 'rtl' => (isRightToLeft(code) ? 'rtl' : 'ltr');

/** The app's language code for a language tag: "pt-br" for "pt-PT", "zh" for "zh-TW", "en" for "". */
export function appLanguage(tag: string): string {
  const code = tag.toLowerCase() || 'en';
  return code.startsWith('pt') ? 'pt-br' : (code.split('-')[0] ?? code);
}

/** Like `appLanguage`, but also understands "zh_TW" and "iw". Empty for a language that the app doesn't have. */
export function spokenLanguage(tag: string): string {
  const code = tag && appLanguage(tag.replaceAll('_', '-')).replace(/^iw$/, 'he');
  return languageOf(code) ? code : '';
}

export const webScreenLanguage = (tag: string) => spokenLanguage(tag) || 'en';
