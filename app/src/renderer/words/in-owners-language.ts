import { lookupLanguage } from './lookup.ts';

/** What the platform words itself, such as "label_en" and "label_he" for "label": the owner's language, else English, else Hebrew. */
export function inOwnersLanguage(record: object, field: string): string {
  const texts = new Map<string, unknown>(Object.entries(record));
  const found = [lookupLanguage(), 'en', 'he']
    .map((language) => texts.get(`${field}_${language}`))
    .find(Boolean);
  return typeof found === 'string' ? found : '';
}
