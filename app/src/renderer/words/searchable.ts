/**
 * Normalises typed and shown text for searching. Ignores case, accents, the dot of İ and ı, curly apostrophes, no-break
 * spaces and Persian joiners.
 */
export const searchable = (text: string) =>
  text
    .normalize('NFD') // separates letters from their accents
    .replace(/[\u0300-\u036F\u200C]/g, '')
    .normalize('NFC')
    .toLowerCase()
    .replaceAll('ı', 'i')
    .replaceAll('’', "'")
    .replace(/[\u00A0\u202F]/g, ' ');
