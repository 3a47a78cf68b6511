export const norm = (value: unknown) =>
  String(value ?? '')
    .replace(/\s+/g, ' ')
    .trim();
export const short = (value: unknown, length = 120) => norm(value).slice(0, length || 120);

/** The text of an element as the page shows it. */
export const rendered = (element: Element | null | undefined) =>
  (element as HTMLElement | null | undefined)?.innerText ?? element?.textContent ?? '';
