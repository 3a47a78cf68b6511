// Handles clicks and keys before everything else in the page: drops the repeats of double clicks and held keys, and
// tells listeners about the rest.
import { listeners } from './listeners.ts';

const BUTTON = 'button, a, summary, [role=button], [role=tab], [role^=menuitem]';
const CONTROL = `${BUTTON}, input, select, label, [role=option], [role=switch]`;
/** Marks controls, or a box of them, where each quick click counts: a stepper, a pager, zoom or undo. */
const EACH_COUNTS = '[data-each-click]';

const told = listeners<HTMLElement | undefined>();

/**
 * The listener gets a pressed button, link or tab before it reacts. For Enter, which may send text, it gets undefined.
 */
export const onPress = told.add;

/**
 * Start it once per page. The second half of a double click does nothing on a button, link or tab: it would repeat the
 * action, or press a control that has just appeared under the pointer. On a switch or a field it counts only if the
 * first half hit the same control. A held key counts once.
 */
export function startClickGuard() {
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
      // if the first half of a double click has opened a dialog, the second half mustn't select a word in it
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
