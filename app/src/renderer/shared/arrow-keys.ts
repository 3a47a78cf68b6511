import { isComposing } from './keys.ts';

/**
 * For the `onkeydown` of a search field: Arrow down leads to the first of the `rows` found, Enter opens that row. Does
 * nothing while the list is hidden, because the field then searches another list.
 */
export const leadsInto = (list: HTMLElement, rows: string) => (event: KeyboardEvent) => {
  const opens = event.key === 'Enter' && (event.target as HTMLInputElement).value.trim() !== '';
  if (isComposing(event) || !(opens || event.key === 'ArrowDown') || !list.checkVisibility()) return;
  event.preventDefault();
  const first = list.querySelector<HTMLElement>(rows);
  first?.focus();
  if (opens) first?.click();
};

/** Lets arrow keys, Home and End move the focus between the visible `rows` of a list, wrapping around. */
export function walkByArrows(list: HTMLElement, rows: string) {
  list.addEventListener('keydown', (event) => {
    const all = [...list.querySelectorAll<HTMLElement>(rows)].filter((row) => row.checkVisibility());
    const at = all.findIndex((row) => row === event.target);
    const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: -1 }[event.key];
    if (at < 0 || next === undefined) return;
    event.preventDefault();
    all.at(next % all.length)?.focus();
  });
}
