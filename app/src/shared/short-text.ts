// Small functions for texts, used by the pages and the main process.

/** The value as trimmed text; "" for null and undefined. */
export const str = (value: unknown): string =>
  value === null || value === undefined ? '' : String(value).trim();

export const folded = (text: string) => text.replace(/\s+/g, ' ').trim();

/** The text in one line of at most `longest` characters, with "…" at the end if it was cut. */
export function clip(value: unknown, longest: number): string {
  const characters = Array.from(folded(str(value)));
  if (characters.length <= longest) return characters.join('');
  return `${characters
    .slice(0, longest - 1)
    .join('')
    .trimEnd()}…`;
}

/** Joins the non-empty texts as paragraphs. */
export const paragraphs = (...texts: string[]) => texts.filter((text) => text.trim()).join('\n\n');
