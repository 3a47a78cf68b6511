/** For a button of a row that goes with its click: the second half of a double click would meet the row that has moved up. */
export function firstClickOnly<Control extends HTMLElement>(control: Control): Control {
  control.addEventListener('click', (click) => click.detail > 1 && drop(click), true);
  return control;
}

const CONTROL =
  'button, a, input, select, summary, label, [role=button], [role=option], [role=tab], [role^=menuitem], [role=switch]';
const ITEM = 'li, tr, article, [role=listitem], [role=row], .panel-row';

interface Pressed {
  control: HTMLElement;
  /** What the owner read there. A control that was drawn anew meanwhile still says the same. */
  words: string;
}

/**
 * For the whole page: the second half of a double click does nothing where something else has come under the pointer, be it
 * the next step, the next row or the answer to a question that the first half has asked. On a main or dangerous button it
 * never does anything, and a key that is held down presses once.
 */
export function startFirstClicks() {
  const target = (event: Event) => event.target as Element;
  const options = { capture: true };
  let pressed: Pressed | undefined;

  function isSecondHalf(click: MouseEvent, now: Pressed) {
    if (click.detail < 2) return false;
    if (now.control.matches('button.primary, button.danger')) return true;
    return now.control !== pressed?.control && now.words !== pressed?.words;
  }
  window.addEventListener(
    'click',
    (click) => {
      const now = pressedAt(target(click));
      if (now && isSecondHalf(click, now)) return drop(click);
      if (click.detail === 1) pressed = now;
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
      if (event.repeat && event.key === 'Enter' && target(event).matches('button, input'))
        event.preventDefault();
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

function drop(click: MouseEvent) {
  click.preventDefault();
  click.stopImmediatePropagation();
}
