/** The interface languages with their own names, in the order of the language pickers. */
export const LANGUAGES = [
  ['en', 'English'],
  ['he', 'עברית'],
  ['ar', 'العربية'],
  ['es', 'Español'],
  ['fr', 'Français'],
  ['de', 'Deutsch'],
  ['pt-br', 'Português (BR)'],
  ['ru', 'Русский'],
  ['it', 'Italiano'],
  ['nl', 'Nederlands'],
  ['pl', 'Polski'],
  ['tr', 'Türkçe'],
  ['zh', '中文'],
  ['ja', '日本語'],
  ['ko', '한국어'],
  ['hi', 'हिन्दी'],
  ['fa', 'فارسی'],
  ['ur', 'اردو'],
] as const;

export const RTL_LANGS: ReadonlySet<string> = new Set(['he', 'ar', 'fa', 'ur']);

/** How the desktop app itself reads a language tag: "pt-PT" is "pt-br", "zh-TW" is "zh", nothing is "en". */
export function appLanguage(tag: string): string {
  const code = tag.toLowerCase() || 'en';
  return code.startsWith('pt') ? 'pt-br' : (code.split('-')[0] ?? code);
}

/** How the web screens read a tag: old and unusual spellings count too, and what stays unknown is English. */
export function webScreenLanguage(tag: string): string {
  const code = appLanguage(tag.replaceAll('_', '-')).replace(/^iw$/, 'he');
  return LANGUAGES.some(([known]) => known === code) ? code : 'en';
}
