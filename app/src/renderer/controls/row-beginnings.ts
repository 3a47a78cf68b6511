// What a row of a list is called: by that its buttons are told apart for who hears them. Every row has it by itself, from
// how it begins. `data-row-name` marks what names one that begins otherwise, and `data-named-row` a row that is no item of a
// list.

export const ROW = 'li, tbody tr, article, [role=listitem], .fail-note, .old-note, [data-named-row]';
const OWN_WORDS = ':is([dir=auto], .web-ltr):not(input, textarea, select), bdi';
/** How rows begin, the surest first. */
const BEGINNINGS = [
  ':is(h2, h3, h4, legend)',
  ':is(.panel-row-title, .web-row-title)',
  OWN_WORDS,
  ':is(td, th)',
  ':is(strong, b, p, span):not(:is(button, a, label) *)',
];
const LONGEST = 280;

/** What stands in the row itself, and in no row inside it. */
export const ownParts = (row: Element, selector: string) =>
  [...row.querySelectorAll<HTMLElement>(selector)].filter((part) => part.parentElement!.closest(ROW) === row);

/** The parts that say its name. */
export function namesOfRow(row: Element): readonly Element[] {
  // a field names its row with whatever the owner writes there
  const marked = ownParts(row, '[data-row-name]').filter(
    (part) => part.localName === 'input' || hasWords(part),
  );
  if (marked.length) return marked;
  if (row.ariaLabel) return [row];
  if (row.ariaLabelledByElements?.length) return row.ariaLabelledByElements;
  for (const selector of BEGINNINGS) {
    const beginning = ownParts(row, selector).find(hasWords);
    // "Lunch menu", without the "Published" behind it
    if (beginning) return [[...beginning.querySelectorAll(OWN_WORDS)].find(hasWords) ?? beginning];
  }
  return [];
}

export const wordsOf = (part: Element) =>
  (part instanceof HTMLInputElement ? part.value : (part.ariaLabel ?? part.textContent)).trim();

function hasWords(part: Element) {
  const { length } = wordsOf(part);
  return length > 0 && length <= LONGEST;
}
