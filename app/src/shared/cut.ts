/** The first `most` UTF-16 units of a value as text. The text never ends in half a character. */
export function cut(value: unknown, most: number): string {
  const text = String(value ?? '');
  if (text.length <= most) return text;
  const splitsPair = (text.codePointAt(most - 1) ?? 0) > 0xffff;
  return text.slice(0, splitsPair ? most - 1 : most);
}

/** Like `cut`, with "…" at the end of a text that was too long. */
export const shortened = (text = '', most: number) => (text.length > most ? `${cut(text, most)}…` : text);
