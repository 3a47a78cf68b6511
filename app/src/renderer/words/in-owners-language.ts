import { lookupLanguage } from './lookup.ts';

/** A text that the platform sends in several languages ("label_en", "label_he"), in the owner's if possible. */
export function inOwnersLanguage(record: object, field: string): string {
  const texts = new Map<string, unknown>(Object.entries(record));
  const found = [lookupLanguage(), 'en', 'he']
    .map((language) => texts.get(`${field}_${language}`))
    .find(Boolean);
  return typeof found === 'string' ? found : '';
}
