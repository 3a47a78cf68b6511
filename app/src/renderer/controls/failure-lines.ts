// Lines in forms and rows that say why something failed. Each line is stored with its failure, so that no code has to
// recognise the failure by its words.
import { localize } from '../shared/localized-nodes.ts';
import { untilSignedIn } from '../shared/signed-out.ts';
import type { Words } from '../shared/element.ts';

const failures = new WeakMap<Node, unknown>();

/** Replaces the text of `line`. If the owner only has to sign in again, the text disappears after the sign-in. */
export function sayFailed<Line extends HTMLElement>(line: Line, failure: unknown, words: Words): Line {
  if (typeof words === 'function') localize(line, words);
  else line.textContent = words;
  const said = line.firstChild;
  if (!said) return line;
  failures.set(said, failure);
  untilSignedIn(failure, () => said.remove());
  return line;
}

/** The failure of the last line in `box` that `sayFailed` has written; undefined if there is none. */
export const failureIn = (box: Element) =>
  [...box.querySelectorAll('[role=alert]')]
    .map(({ firstChild }) => firstChild && failures.get(firstChild))
    .findLast((failure) => failure !== undefined);
