// What the owner presses, heard in one place before anybody else: what a double click or a held key would do twice is
// dropped here, and of the rest others may hear.
import { listeners } from './listeners.ts';
import { isUnderWay } from './under-way.ts';

const BUTTON = 'button, a, summary, [role=button], [role=tab], [role^=menuitem]';
const CONTROL = `${BUTTON}, input, select, label, [role=option], [role=switch]`;
const ITEM = 'li, tr, article, [role=listitem], [role=row], .panel-row';

interface Pressed {
  control: HTMLElement;
  /** What the owner read there. A control that was drawn anew meanwhile still says the same. */
  words: string;
  /** Its press has begun something that takes time. */
  isAtWork?: boolean;
}

const told = listeners<HTMLElement | undefined>();

/** Told of each button, link or tab before it does its work, and of Enter, which may send what was typed, without one. */
export const onPress = told.add;

/**
 * For the whole page: the second half of a double click does nothing where something else has come under the pointer, be it
 * the next step, the next row or the answer to a question that the first half has asked. On a main or dangerous button it
 * never does anything, nor on a button whose work the first half has begun: a quick answer may have freed it by then. A key
 * that is held down presses once.
 */
export function startPresses() {
  const target = (event: Event) => event.target as Element;
  const options = { capture: true };
  let pressed: Pressed | undefined;

  function isSecondHalf(click: MouseEvent, now: Pressed) {
    if (click.detail < 2) return false;
    if (now.control.matches('button.primary, button.danger') || pressed?.isAtWork) return true;
    return now.control !== pressed?.control && now.words !== pressed?.words;
  }
  window.addEventListener(
    'click',
    (click) => {
      const now = pressedAt(target(click));
      if (now && isSecondHalf(click, now)) return dropClick(click);
      if (click.detail === 1) pressed = now;
      // what is done at once has ended by then; a switch may be put back at once
      if (now?.control.matches(BUTTON) && click.detail === 1)
        setTimeout(() => (now.isAtWork = isUnderWay(now.control)));
      if (now?.control.matches(BUTTON)) told.tell(now.control);
    },
    options,
  );
  window.addEventListener(
    'mousedown',
    (press) => {
      // beside a question that the first half has asked, it would mark the first word
      if (press.detail > 1 && target(press) instanceof HTMLDialogElement) press.preventDefault();
    },
    options,
  );
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Enter') return;
      if (event.repeat && target(event).matches('button, input')) event.preventDefault();
      else told.tell(undefined);
    },
    options,
  );
}

function pressedAt(place: Element): Pressed | undefined {
  const found = place.closest<HTMLElement>(CONTROL);
  const control = (found instanceof HTMLLabelElement && found.control) || found;
  if (!control) return undefined;
  const words = [control.ariaLabel, control.textContent, control.closest(ITEM)?.textContent];
  return { control, words: words.join('\n') };
}

export function dropClick(click: MouseEvent) {
  click.preventDefault();
  click.stopImmediatePropagation();
}
