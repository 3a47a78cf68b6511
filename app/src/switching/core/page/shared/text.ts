export const norm = (value: unknown) =>
  String(value ?? '')
    .replace(/\s+/g, ' ')
    .trim();

/**
 * The text, or its beginning if it is longer. Leaves out a word that this would cut: it may be a secret, and only whole
 * secrets are recognised later. Texts without spaces are cut anywhere.
 */
export function short(value: unknown, length = 120): string {
  const text = norm(value);
  const most = length || 120;
  return text.length > most && text[most] !== ' '
    ? text.slice(0, most).replace(/ \S{1,40}$/, '')
    : text.slice(0, most).trimEnd();
}

/** The text of an element as the page shows it. */
export const rendered = (element: Element | null | undefined) =>
  (element as HTMLElement | null | undefined)?.innerText ?? element?.textContent ?? '';
