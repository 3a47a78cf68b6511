/**
 * A text as a search compares it, the typed one and the shown one alike. Capitals, accents, dotted or not (İ, I, ı),
 * curly apostrophes, no-break spaces and Persian's joiners make no difference.
 */
export const searchable = (text: string) =>
  text
    .normalize('NFD') // a letter apart from its accent
    .replace(/[\u0300-\u036F\u200C]/g, '')
    .normalize('NFC')
    .toLowerCase()
    .replaceAll('ı', 'i')
    .replaceAll('’', "'")
    .replace(/[\u00A0\u202F]/g, ' ');
