export type Script =
  'latin' | 'hebrew' | 'arabic' | 'cyrillic' | 'devanagari' | 'han' | 'japanese' | 'hangul';

/** All that the app knows of a language. How one more is added: docs/words.md. */
export interface Language {
  code: string;
  /** In the language itself. */
  name: string;
  /** The same where there is room for it. */
  longName?: string;
  english: string;
  /** What else people may look for it by. */
  search: string;
  script: Script;
  /** What wages are most likely paid in where it is spoken. */
  currency: string;
  /** What ends a sentence in place of ".". */
  stop?: string;
}

/** In the order of the window's language pickers. */
// prettier-ignore
export const LANGUAGES: readonly Language[] = [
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
];

export const languageOf = (code: string) => LANGUAGES.find((one) => one.code === code);

/** Business screens begin with those that most people speak. A new one comes last. */
const firstInScreens = 'en zh hi es fr ar pt-br ru ur de ja fa tr ko it nl pl he'.split(' ');

export const SCREEN_LANGUAGES = [...new Set([...firstInScreens, ...LANGUAGES.map(({ code }) => code)])].map(
  (code) => {
    const language = languageOf(code)!;
    return { ...language, label: language.longName ?? language.name };
  },
);

export const isRightToLeft = (code: string) => /hebrew|arabic/.test(languageOf(code)?.script ?? '');
export const writingDirection = (code: string): 'ltr' | 'rtl' => (isRightToLeft(code) ? 'rtl' : 'ltr');

/** How the desktop app itself reads a language tag: "pt-PT" is "pt-br", "zh-TW" is "zh", nothing is "en". */
export function appLanguage(tag: string): string {
  const code = tag.toLowerCase() || 'en';
  return code.startsWith('pt') ? 'pt-br' : (code.split('-')[0] ?? code);
}

/** How the live team reads a tag: old and unusual spellings count too. Empty for a language that the app doesn't speak. */
export function spokenLanguage(tag: string): string {
  const code = tag && appLanguage(tag.replaceAll('_', '-')).replace(/^iw$/, 'he');
  return languageOf(code) ? code : '';
}

export const webScreenLanguage = (tag: string) => spokenLanguage(tag) || 'en';
