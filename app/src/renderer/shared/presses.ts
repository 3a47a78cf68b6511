// Handles clicks and keys before everything else in the page: drops the repeats of double clicks and held keys, and
// tells listeners about the rest.
import { listeners } from './listeners.ts';

const BUTTON = 'button, a, summary, [role=button], [role=tab], [role^=menuitem]';
const CONTROL = `${BUTTON}, input, select, label, [role=option], [role=switch]`;
/** Marks controls, or a box of them, where each quick click counts: a stepper, a pager, zoom or undo. */
const EACH_COUNTS = '[data-each-click]';
const TEXT = 'input, textarea, [contenteditable]';
/** How long the owner may go on writing before they see that a dialog has opened. */
const UNSEEN_MS = 500;

const told = listeners<HTMLElement | undefined>();

/**
 * The listener gets a pressed button, link or tab before it reacts. For Enter, which may send text, it gets undefined.
 */
export const onPress = told.add;

/**
 * Start it once per page. The second half of a double click does nothing on a button, link or tab: it would repeat the
 * action, or press a control that has just appeared under the pointer. On a switch or a field it counts only if the
 * first half hit the same control. A held key counts once. If a dialog opens by itself while the owner is writing, the
 * keys of the rest of the text don't press its buttons.
 */
export function startClickGuard() {
  const target = (event: Event) => event.target as Element;
  const options = { capture: true };
  let pressed: HTMLElement | undefined;
  /** The text field that got the last press, if that was a letter. */
  let written: Element | undefined;
  /**
   * A dialog that opened while the owner was writing, and so not because they asked for it, with the time when they
   * will have seen it.
   */
  let unasked: { dialog: Element; seenAt: number } | undefined;

  /** Whether the owner has pressed this key for the text that they are writing, although an unasked dialog gets it. */
  function isMeantForText(event: KeyboardEvent): boolean {
    const { key = '', timeStamp } = event; // no key if a suggestion was chosen in a field
    if (key === 'Shift') return false;
    const field = target(event);
    // doesn't count shortcuts, which may open a dialog on purpose, nor keys that `held-keys.ts` presses in that dialog
    const isPlain = event.isTrusted && !event.ctrlKey && !event.metaKey && !event.altKey;
    const writes = isPlain && key.length === 1;
    const isUnseen = unasked?.dialog.contains(field) && timeStamp < unasked.seenAt;
    if (unasked && isUnseen && (writes || (isPlain && key === 'Enter'))) {
      unasked.seenAt = timeStamp + UNSEEN_MS;
      return true;
    }
    unasked = undefined;
    written = writes && field.matches(TEXT) ? field : undefined;
    return false;
  }

  function isSecondHalf({ detail }: MouseEvent, control: HTMLElement) {
    if (detail < 2 || control.closest(EACH_COUNTS)) return false;
    return control.matches(BUTTON) || control !== pressed;
  }
  window.addEventListener(
    'click',
    (click) => {
      const control = controlAt(target(click));
      if (control && isSecondHalf(click, control)) return drop(click);
      if (click.detail === 1) pressed = control;
      if (control?.matches(BUTTON)) told.tell(control);
    },
    options,
  );
  window.addEventListener(
    'beforetoggle',
    (event) => {
      const dialog = target(event);
      if (event.newState !== 'open' || dialog.localName !== 'dialog') return;
      const isElsewhere = written && !dialog.contains(written);
      unasked = isElsewhere ? { dialog, seenAt: event.timeStamp + UNSEEN_MS } : undefined;
    },
    options,
  );
  window.addEventListener(
    'mousedown',
    (press) => {
      written = unasked = undefined;
      // if the first half of a double click has opened a dialog, the second half mustn't select a word in it
      if (press.detail > 1 && target(press) instanceof HTMLDialogElement) press.preventDefault();
    },
    options,
  );
  window.addEventListener(
    'keydown',
    (event) => {
      if (isMeantForText(event)) return drop(event);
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

function drop(event: Event) {
  event.preventDefault();
  event.stopImmediatePropagation();
}
