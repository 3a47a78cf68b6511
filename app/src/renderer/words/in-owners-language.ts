import { lookupLanguage } from './lookup.ts';

/**
 * A text that the platform provides in several languages, such as "label_en" and "label_he" for "label": in the owner's
 * language, else in English, else in Hebrew.
 */
export function inOwnersLanguage(record: object, field: string): string {
  const texts = new Map<string, unknown>(Object.entries(record));
  const found = [lookupLanguage(), 'en', 'he']
    .map((language) => texts.get(`${field}_${language}`))
    .find(Boolean);
  return typeof found === 'string' ? found : '';
}
