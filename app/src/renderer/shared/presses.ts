// What the owner presses, heard in one place before anybody else: what a double click or a held key would do twice is
// dropped here, and of the rest others may hear.
import { listeners } from './listeners.ts';

const BUTTON = 'button, a, summary, [role=button], [role=tab], [role^=menuitem]';
const CONTROL = `${BUTTON}, input, select, label, [role=option], [role=switch]`;
/** On a control, or around several: a stepper, a pager, zoom or undo, where each of some quick clicks counts. */
const EACH_COUNTS = '[data-each-click]';

const told = listeners<HTMLElement | undefined>();

/** Told of each button, link or tab before it does its work, and of Enter, which may send what was typed, without one. */
export const onPress = told.add;

/**
 * For the whole page: the second half of a double click does nothing on a button, a link or a tab. Whatever the first half
 * has begun or brought under the pointer, it isn't done twice. A switch may be put back at once, but only the same one. A
 * key that is held down presses once.
 */
export function startPresses() {
  const target = (event: Event) => event.target as Element;
  const options = { capture: true };
  let pressed: HTMLElement | undefined;

  function isSecondHalf({ detail }: MouseEvent, control: HTMLElement) {
    if (detail < 2 || control.closest(EACH_COUNTS)) return false;
    return control.matches(BUTTON) || control !== pressed;
  }
  window.addEventListener(
    'click',
    (click) => {
      const control = controlAt(target(click));
      if (control && isSecondHalf(click, control)) return dropClick(click);
      if (click.detail === 1) pressed = control;
      if (control?.matches(BUTTON)) told.tell(control);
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

function controlAt(place: Element): HTMLElement | undefined {
  const found = place.closest<HTMLElement>(CONTROL);
  return (found instanceof HTMLLabelElement && found.control) || found || undefined;
}

function dropClick(click: MouseEvent) {
  click.preventDefault();
  click.stopImmediatePropagation();
}
