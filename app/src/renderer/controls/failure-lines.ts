// Lines in forms and rows that say why something failed. The line knows the failure, so that nobody has to recognize it
// by its words.
import { localize } from '../shared/localized-nodes.ts';
import { untilSignedIn } from '../shared/signed-out.ts';
import type { Words } from '../shared/element.ts';

const failures = new WeakMap<Node, unknown>();

/** Replaces the text of `line`. If all it needs is a new sign-in, the text goes once the owner has signed in. */
export function sayFailed<Line extends HTMLElement>(line: Line, failure: unknown, words: Words): Line {
  if (typeof words === 'function') localize(line, words);
  else line.textContent = words;
  const said = line.firstChild;
  if (!said) return line;
  failures.set(said, failure);
  untilSignedIn(failure, () => said.remove());
  return line;
}

/** The failure that the last such line in `box` tells; undefined if there is none. */
export const failureIn = (box: Element) =>
  [...box.querySelectorAll('[role=alert]')]
    .map(({ firstChild }) => firstChild && failures.get(firstChild))
    .findLast((failure) => failure !== undefined);
