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
