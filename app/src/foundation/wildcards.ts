// Patterns with "*" and "?". Not matched by a regular expression, which can take minutes on a malicious pattern.

export const holdsWildcard = (text: string) => /[*?]/.test(text);

/**
 * Whether the whole text matches, in any letter case unless `caseCounts`. "?" is any one character, "**" any
 * characters, and "*" any but `starStopsAt`. Takes at most as many steps as the pattern's length times the text's.
 */
export function fitsWildcards(
  pattern: string,
  text: string,
  { starStopsAt = '', caseCounts = false } = {},
): boolean {
  const [wanted, given] = caseCounts ? [pattern, text] : [pattern.toLowerCase(), text.toLowerCase()];
  // most texts don't end like the pattern, and then the slow comparison isn't needed
  const end = wanted.slice(Math.max(wanted.lastIndexOf('*'), wanted.lastIndexOf('?')) + 1);
  if (!given.endsWith(end)) return false;
  const pieces = wanted.match(/\*+|./gsu) ?? [];
  const isRun = pieces.map((piece) => piece.startsWith('*'));

  // reached[n]: whether the text so far matches the pieces before n
  let reached = new Uint8Array(pieces.length + 1);
  let next = new Uint8Array(pieces.length + 1);
  const reach = (places: Uint8Array, place: number) => {
    places[place] = 1;
    if (isRun[place]) places[place + 1] = 1; // a "*" may match nothing
  };

  reach(reached, 0);
  for (const character of given) {
    next.fill(0);
    for (let place = 0; place < pieces.length; place++) {
      if (!reached[place]) continue;
      const piece = pieces[place];
      if (isRun[place]) {
        if (piece !== '*' || character !== starStopsAt) reach(next, place);
      } else if (piece === '?' || piece === character) {
        reach(next, place + 1);
      }
    }
    if (!next.includes(1)) return false;
    [reached, next] = [next, reached];
  }
  return reached[pieces.length] === 1;
}
