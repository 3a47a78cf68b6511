// Keeps the keyboard focus when the focused control is disabled, hidden or removed, often by its own click. The browser
// would drop it: keys then go nowhere, and a screen reader starts again at the top of the window. If the owner uses the
// mouse, only the caret is restored.
//
// Views needn't do anything for this. Set the focus by hand only where a better place is known, and in a view that
// opens late only if `isFocusLost()` is true.

import { rowNameAt } from './named-rows.ts';

/** Controls never get the focus that another control has lost, since the owner's next key could press them. */
const CONTROL = 'a, button, input, select, textarea, summary, [role=button]';

/** A control that has the focus, or had it last in the window or in a dialog beneath the one in use. */
interface Trail {
  /** The control and all its ancestors, innermost first, as they were when the control got the focus. */
  path: HTMLElement[];
  dialog?: HTMLDialogElement;
  /**
   * Where the focus may go after an element of `path` was removed: to the nodes added in its place, its neighbours or
   * its parent.
   */
  successors: Node[];
  drawnAnew: Node[];
  removals: MutationObserver;
}

/** One trail for the window and one for each dialog over it, the uppermost last. */
const trails: Trail[] = [];
let isByKeys = false;
/** The element that has the focus only until the real control can be used again. */
let stopgap: Element | undefined;
let isDue = false;

function noteRemovals(trail: Trail, changes: MutationRecord[]) {
  trail.drawnAnew = trail.drawnAnew.filter(({ isConnected }) => isConnected);
  for (const { addedNodes, removedNodes, nextSibling, previousSibling, target } of changes) {
    trail.drawnAnew.push(...addedNodes);
    if ([...removedNodes].some((node) => trail.path.includes(node as HTMLElement)))
      trail.successors = [...addedNodes, nextSibling, previousSibling, target].filter(
        (node) => node !== null,
      );
  }
  if (trail.successors.length) lookSoon();
  else trail.drawnAnew = [];
}

export function startLostFocus() {
  const hear = (type: string, run: (event: Event) => void) =>
    document.addEventListener(type, run, { capture: true, passive: true });
  hear('pointerdown', () => (isByKeys = false));
  hear('keydown', () => (isByKeys = true));
  hear('focusin', ({ target }) => follow(target as HTMLElement));
  // restores the focus only if the control was hidden or disabled: otherwise a view has taken it away on purpose
  hear('focusout', (event) => {
    const control = trails.at(-1)?.path[0];
    if (!(event as FocusEvent).relatedTarget && control && !isUsable(control)) lookSoon();
  });
  hear('close', giveCaretBack);
}

/** Gives a field its caret back, without which it ignores typing. A dialog closed by a click returns only the focus. */
function giveCaretBack() {
  const field = document.activeElement as HTMLElement;
  const caret = getSelection()?.anchorNode ?? null;
  if (!field.matches('input, textarea') || caret === field.parentNode || field.contains(caret)) return;
  field.blur();
  field.focus({ preventScroll: true });
}

/** Whether a newly opened view may take the focus, because the control that opened it is gone, hidden or disabled. */
export function isFocusLost() {
  const control = (document.activeElement ?? document.body) as HTMLElement;
  return [document.body, stopgap].includes(control) || !isUsable(control);
}

/**
 * The control that the owner uses, or the nearest element still around it if it has just disappeared. Ask this, not
 * `document.activeElement`, before something that the owner didn't ask for takes the focus.
 */
export function placeOfFocus(): Element {
  const { activeElement, body } = document;
  const [control, ...around] = trails.at(-1)?.path ?? [];
  if ((activeElement && activeElement !== body) || !control || isUsable(control))
    return activeElement ?? body;
  return around.find((place) => place.isConnected) ?? body;
}

function follow(control: HTMLElement) {
  const path: HTMLElement[] = [];
  for (let node: HTMLElement | null = control; node; node = node.parentElement) path.push(node);
  const dialog = control.closest('dialog') ?? undefined;
  const before = trails.findIndex((trail) => trail.dialog === dialog);
  if (before >= 0) endTrails(before);
  const removals = new MutationObserver((changes) => noteRemovals(trail, changes));
  const trail: Trail = { path, dialog, successors: [], drawnAnew: [], removals };
  for (const place of path.slice(1)) removals.observe(place, { childList: true });
  trails.push(trail);
}

function endTrails(from: number) {
  for (const { removals } of trails.splice(from)) removals.disconnect();
}

/** Looks for a lost focus after a frame, since most views set the focus themselves. */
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
  while (isClosed(trails.at(-1)?.dialog)) endTrails(trails.length - 1);
  const trail = trails.at(-1);
  if (!trail) return;
  const { path, successors, drawnAnew } = trail;
  const [control, ...places] = path as [HTMLElement, ...HTMLElement[]];
  const twin = twinOf(control, drawnAnew);
  if (twin && isUsable(twin)) return twin.focus({ preventScroll: true });
  // if the control wasn't drawn again, the focus goes to what replaced it, such as a view that it opened
  const place = [...successors, ...drawnAnew, ...places].find(isPlace);
  if (!place || place === document.body) return;
  holdFor(place, twin ?? control, path);
}

/** Focuses `place` until the lost control can be used again. `path` leads to the control. */
function holdFor(place: HTMLElement, control: HTMLElement, path: HTMLElement[]) {
  // the disabled fieldset that locks the control may be outside of `place`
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

const isClosed = (dialog?: HTMLDialogElement) => dialog && !(dialog.open && dialog.isConnected);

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

/**
 * Returns the control itself if it is still in the page. Otherwise returns the newly drawn control with the same name,
 * if only one has this name, or only one in a row of the same name.
 */
function twinOf(control: HTMLElement, drawn: Node[]) {
  if (control.isConnected) return control;
  const found = drawn
    .filter((node) => node instanceof HTMLElement && node.isConnected)
    .flatMap((node) => [node as HTMLElement, ...(node as HTMLElement).querySelectorAll<HTMLElement>(CONTROL)])
    .filter((other) => other.localName === control.localName && nameOf(other) === nameOf(control));
  const alike = found.length > 1 ? found.filter((other) => rowNameAt(other) === rowNameAt(control)) : found;
  return alike.length === 1 ? alike[0] : undefined;
}

const nameOf = (control: HTMLElement) => control.ariaLabel || control.textContent;
