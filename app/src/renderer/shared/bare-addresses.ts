// Finds web addresses in written text: bare ones, and those in the parentheses of a markdown link.

/** Characters that end an address, such as quotes and markup. */
const NO_PART = String.raw`\s<>"'\`\\\ufffc`;
const ADDRESS = new RegExp(String.raw`(?<![\w/@.-])https?:\/\/[^${NO_PART}]+`, 'g');

/** The pattern of an address in the parentheses of a markdown link. The address may contain pairs of parentheses. */
export const ADDRESS_IN_BRACKETS = String.raw`https?:\/\/(?:[^()\s]|\((?:[^()\s]*\))?)+`;

const OPENS = { ')': '(', ']': '[', '}': '{' } as const;
const isClosing = (letter: string): letter is keyof typeof OPENS => letter in OPENS;

/** The position of each web address in the text, without the punctuation after it. */
export function* bareAddresses(text: string): Iterable<{ start: number; end: number }> {
  for (const { 0: found, index: start } of text.matchAll(ADDRESS)) {
    const length = ownLength(found);
    if (length > found.indexOf('//') + 2) yield { start, end: start + length };
  }
}

/** The length of an address without punctuation at its end, and without closing brackets that were opened before it. */
function ownLength(found: string): number {
  const spare = { ')': 0, ']': 0, '}': 0 };
  for (const letter of found)
    for (const [close, open] of Object.entries(OPENS))
      spare[close as keyof typeof OPENS] += Number(letter === close) - Number(letter === open);
  let end = found.length;
  for (; end > 0; end--) {
    const last = found.charAt(end - 1);
    if (isClosing(last) && spare[last] > 0) spare[last]--;
    else if (!'.,;:!?*~…’”»'.includes(last)) break;
  }
  return end;
}
