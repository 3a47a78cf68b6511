/**
 * Runs in the page: finds buttons that a screen reader can't tell apart, since they have equal names in similar rows,
 * and rows without a name that could be added to their buttons' names. Leaves out the choices of a named group, the
 * button beside a failure, and two people of the same name in a table.
 */
export async function namesakes(within: string) {
  function wordsOf(part: Element) {
    const own = part.ariaLabel || part.textContent.trim() || part.getAttribute('title') || '';
    return (part instanceof HTMLInputElement ? part.value : own).replace(/\s+/g, ' ').trim();
  }
  const nameOf = (button: Element) => (button.ariaLabelledByElements ?? [button]).map(wordsOf).join(' ');

  const BUTTON = ':is(button, a[href], [role=button])';
  const TOLD_BY_OTHERS = ':is([role=group], fieldset) [aria-pressed], [role=alert] ~ *';
  const counts = (button: Element) =>
    button.checkVisibility() && !button.closest('[inert]') && !button.matches(TOLD_BY_OTHERS);
  const isNamesake = (row: Element, its: Element) => {
    const [name, other] = [row, its].map((one) => one.querySelector('[dir=auto], bdi')?.textContent);
    return row.localName === 'tr' && name === other;
  };
  const shellOf = (row: Element) => (row.cloneNode() as Element).outerHTML;

  function findTwins() {
    const known = new Map<string, Element>();
    const found = new Set<string>();
    for (const button of document.querySelectorAll(`:is(${within}) ${BUTTON}`)) {
      if (!counts(button)) continue;
      const name = `${button.role ?? button.localName} "${nameOf(button)}"`;
      const other = known.get(name);
      known.set(name, button);
      if (!other) continue;
      let [row, its] = [button, other];
      while (!row.parentElement!.contains(other)) row = row.parentElement!;
      while (its.parentElement !== row.parentElement) its = its.parentElement!;
      const isAlike = row.localName === its.localName && row.classList[0] === its.classList[0];
      if (row !== button && isAlike && !isNamesake(row, its))
        found.add(`${name} in one row after the other: ${shellOf(row)}`);
    }
    return [...found];
  }

  /** Finds rows with buttons but without a name, whose buttons would sound alike once there are several such rows. */
  function findNameless() {
    const ROW = 'li, tbody tr, article';
    const found = new Set<string>();
    for (const row of document.querySelectorAll(`:is(${within}) :is(${ROW})`)) {
      const own = (selector: string) =>
        [...row.querySelectorAll(selector)].filter((part) => part.parentElement!.closest(ROW) === row);
      const isNamed = row.ariaLabel || row.ariaLabelledByElements?.length || own('[data-row-name]').length;
      const buttons = own(BUTTON).filter(counts);
      const rest = buttons.reduce((text, { textContent }) => text.replace(textContent, ''), row.textContent);
      if (!isNamed && buttons.length && /\p{L}/u.test(rest))
        found.add(`a row that names its buttons by nothing (data-row-name): ${shellOf(row)}`);
    }
    return [...found];
  }

  // the app names buttons after their rows only once the page is idle
  for (const end = performance.now() + 10_000; findTwins().length && performance.now() < end;)
    await new Promise((resolve) => setTimeout(resolve, 50));
  return [...findTwins(), ...findNameless()];
}
