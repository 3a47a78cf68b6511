// What has the focus may be disabled, hidden or taken out by its own press. The browser then leaves the owner nowhere:
// their next key reaches nobody, and a screen reader begins at the top of the window. Here they are kept in place. Who
// works with the mouse needs only their caret back.
//
// So no view has to do anything about it. Give the focus by hand only where a better place for it is known, and from
// something that opens late only if `isFocusLost`.

/** Nobody presses these by accident, whatever is typed next. */
const CONTROL = 'a, button, input, select, textarea, summary, [role=button]';

/** The focused control with all that it stands in, the innermost first, as it was when the focus came. */
let path: HTMLElement[] = [];
/** The same of what had the focus before it went into a dialog. */
let beneath: HTMLElement[] = [];
let isByKeys = false;
/** What stands where something on the path was taken out. */
let successors: Node[] = [];
let drawnAnew: Node[] = [];
/** What has the focus only until something better comes. */
let stopgap: Element | undefined;
let isDue = false;

let removals: MutationObserver;

function noteRemovals(changes: MutationRecord[]) {
  for (const { addedNodes, removedNodes, nextSibling, previousSibling, target } of changes) {
    drawnAnew.push(...addedNodes);
    if ([...removedNodes].some((node) => path.includes(node as HTMLElement)))
      successors = [...addedNodes, nextSibling, previousSibling, target].filter((node) => node !== null);
  }
  if (successors.length) lookSoon();
  else drawnAnew = [];
}

export function startLostFocus() {
  removals = new MutationObserver(noteRemovals);
  const hear = (type: string, run: (event: Event) => void) =>
    document.addEventListener(type, run, { capture: true, passive: true });
  hear('pointerdown', () => (isByKeys = false));
  hear('keydown', () => (isByKeys = true));
  hear('focusin', ({ target }) => follow(target as HTMLElement));
  // the browser itself leaves what is hidden or disabled; a field that a view has left on purpose can still be used
  hear('focusout', (event) => {
    if (!(event as FocusEvent).relatedTarget && path[0] && !isUsable(path[0])) lookSoon();
  });
  hear('close', giveCaretBack);
}

/** A dialog that was left by a press hands back the focus alone: the field looks ready, but takes no letter. */
function giveCaretBack() {
  const field = document.activeElement as HTMLElement;
  const caret = getSelection()?.anchorNode ?? null;
  if (!field.matches('input, textarea') || caret === field.parentNode || field.contains(caret)) return;
  field.blur();
  field.focus({ preventScroll: true });
}

/** For a view that opens in place of what the owner pressed, which may only be hidden by now. */
export function isFocusLost() {
  const control = (document.activeElement ?? document.body) as HTMLElement;
  return [document.body, stopgap].includes(control) || !isUsable(control);
}

function follow(control: HTMLElement) {
  removals.disconnect();
  successors = [];
  drawnAnew = [];
  if (dialogOf(control) && dialogOf(control) !== dialogOf(path[0])) beneath = path;
  path = [];
  for (let node: HTMLElement | null = control; node; node = node.parentElement) path.push(node);
  for (const place of path.slice(1)) removals.observe(place, { childList: true });
}

/** A frame later, since most views see to their own focus. */
function lookSoon() {
  if (isDue || !isByKeys) return;
  isDue = true;
  requestAnimationFrame(() =>
    setTimeout(() => {
      isDue = false;
      if (document.activeElement === document.body) bringBack();
    }),
  );
}

function bringBack() {
  if (dialogOf(path[0])?.open === false) {
    path = beneath;
    successors = drawnAnew = []; // they stand where the dialog was
  }
  const [control, ...places] = path;
  if (!control) return;
  const twin = twinOf(control, drawnAnew);
  if (twin && isUsable(twin)) return twin.focus({ preventScroll: true });
  // else it made room for a view that it opened elsewhere
  const place = [...successors, ...drawnAnew, ...places].find(isPlace);
  if (!place || place === document.body) return;
  holdFor(place, twin ?? control);
}

/** The place has the focus, until the control that had it can be used again. */
function holdFor(place: HTMLElement, control: HTMLElement) {
  // what locked it may stand around the place
  const locked = path.findLast((node) => node.matches('fieldset:disabled'));
  const wasStop = place.hasAttribute('tabindex');
  if (!wasStop) place.tabIndex = -1;
  place.focus({ preventScroll: true });
  stopgap = place;
  const changes = new MutationObserver((records) => {
    const twin = twinOf(
      control,
      records.flatMap(({ addedNodes }) => [...addedNodes]),
    );
    if (twin) control = twin;
    if (isUsable(control)) control.focus({ preventScroll: true });
  });
  changes.observe(locked?.contains(place) ? locked : place, {
    subtree: true,
    childList: true,
    attributeFilter: ['disabled', 'hidden', 'class'],
  });
  const end = () => {
    changes.disconnect();
    stopgap = undefined;
    if (!wasStop) place.removeAttribute('tabindex');
  };
  place.addEventListener('blur', end, { once: true });
}

const dialogOf = (control?: HTMLElement) => control?.closest('dialog');

const isPlace = (node: Node): node is HTMLElement =>
  node instanceof HTMLElement &&
  node.isConnected &&
  !node.matches(CONTROL) &&
  !node.closest('[inert]') &&
  node.checkVisibility() &&
  (node.innerText.trim() !== '' || [...node.querySelectorAll<HTMLElement>(CONTROL)].some(isUsable));

const isUsable = (control: HTMLElement) =>
  control.isConnected &&
  !control.matches(':disabled') &&
  !control.closest('[inert]') &&
  control.checkVisibility({ visibilityProperty: true });

/** Itself while it stands; else, of what was drawn since, the control with the same words. */
function twinOf(control: HTMLElement, drawn: Node[]) {
  if (control.isConnected) return control;
  const found = drawn
    .filter((node) => node instanceof HTMLElement && node.isConnected)
    .flatMap((node) => [node as HTMLElement, ...(node as HTMLElement).querySelectorAll<HTMLElement>(CONTROL)])
    .filter((other) => other.localName === control.localName && nameOf(other) === nameOf(control));
  return found.length === 1 ? found[0] : undefined;
}

const nameOf = (control: HTMLElement) => control.ariaLabel || control.textContent;
