import { whileBusy } from '../../../controls/busy-button.ts';
import { secondClick } from '../../../controls/second-click.ts';
import { el } from '../../../shared/element.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t, type WordKey } from '../../../words/lookup.ts';

/**
 * Makes a button for an action that may lose work. If `act` returns true, the button warns, and the next click calls
 * `act(true)`.
 */
export function secondClickButton(
  className: string,
  words: { usual: WordKey; insisting: WordKey },
  act: (insists: boolean) => Promise<boolean>,
) {
  const element = Object.assign(el('button', className), { type: 'button' });
  const second = secondClick(element, show);

  function show(insists: boolean) {
    element.classList.toggle('danger', insists);
    localize(element, () => t(insists ? words.insisting : words.usual));
  }

  element.onclick = () =>
    whileBusy(element, async () => ((await act(second.isArmed())) ? second.arm() : second.disarm()));
  show(false);
  return { element, startOver: second.disarm };
}
