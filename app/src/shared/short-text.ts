// Small questions about texts that both sides ask.

/** Trimmed; empty for what is missing. */
export const str = (value: unknown): string =>
  value === null || value === undefined ? '' : String(value).trim();

export const folded = (text: string) => text.replace(/\s+/g, ' ').trim();

/** One line of at most so many characters, the last of them "…" when something is missing. */
export function clip(value: unknown, longest: number): string {
  const characters = Array.from(folded(str(value)));
  if (characters.length <= longest) return characters.join('');
  return `${characters
    .slice(0, longest - 1)
    .join('')
    .trimEnd()}…`;
}

/** One after the other, as paragraphs. */
export const paragraphs = (...texts: string[]) => texts.filter((text) => text.trim()).join('\n\n');
