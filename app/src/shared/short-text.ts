// Small text functions for both the pages and the main process.

/** The value as text without outer blanks; "" for null and undefined. */
export const str = (value: unknown): string =>
  value === null || value === undefined ? '' : String(value).trim();

export const folded = (text: string) => text.replace(/\s+/g, ' ').trim();

/** The text in one line of at most `longest` characters. A text that was cut ends in "…". */
export function clip(value: unknown, longest: number): string {
  const characters = Array.from(folded(str(value)));
  if (characters.length <= longest) return characters.join('');
  return `${characters
    .slice(0, longest - 1)
    .join('')
    .trimEnd()}…`;
}

/** Joins texts as paragraphs, without the empty ones. */
export const paragraphs = (...texts: string[]) => texts.filter((text) => text.trim()).join('\n\n');
