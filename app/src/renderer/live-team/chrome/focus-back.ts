/** Returns the focus to the element that had it before something opened. False if that isn't possible. */
export function focusBack(element: Element | null | undefined): boolean {
  if (!(element instanceof HTMLElement) || element === document.body || !element.isConnected) return false;
  element.focus({ preventScroll: true });
  return document.activeElement === element;
}
