// Small text functions for both the pages and the main process.

/** The value as text without outer blanks; "" for null and undefined. */
export const str = (value: unknown): string =>
  value === null || value === undefined ? '' : String(value).trim();

/** The text in one line, with single spaces. */
export const inOneLine = (text: string) => text.replace(/\s+/g, ' ').trim();

/** The text in one line of at most `longest` characters. A text that was cut ends in "…". */
export function clip(value: unknown, longest: number): string {
  const characters = Array.from(inOneLine(str(value)));
  if (characters.length <= longest) return characters.join('');
  return `${characters
    .slice(0, longest - 1)
    .join('')
    .trimEnd()}…`;
}

/** The text as HTML writes it, also in an attribute with double quotes. */
export const escapeHtml = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;');

/** Joins texts as paragraphs, without the empty ones. */
export const paragraphs = (...texts: string[]) => texts.filter((text) => text.trim()).join('\n\n');
