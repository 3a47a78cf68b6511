import { whileBusy } from '../../shared/busy-button.ts';
import { el } from '../../shared/element.ts';
import { localize } from '../../words/bound-texts.ts';
import { t, type WordKey } from '../../words/lookup.ts';

/**
 * A button that may answer "this would lose something" (true): it then reads `insisting`, and the next click insists.
 * The second half of a double click is no such click.
 */
export function secondClickButton(
  className: string,
  words: { usual: WordKey; insisting: WordKey },
  act: (insists: boolean) => Promise<boolean>,
) {
  const element = Object.assign(el('button', className), { type: 'button' });
  let insists = false;

  function setInsists(next: boolean) {
    insists = next;
    element.classList.toggle('danger', insists);
    localize(element, () => t(insists ? words.insisting : words.usual));
  }

  element.onclick = ({ detail: clicks }) => {
    if (clicks <= 1) void whileBusy(element, async () => setInsists(await act(insists)));
  };
  setInsists(false);
  return { element, startOver: () => setInsists(false) };
}
