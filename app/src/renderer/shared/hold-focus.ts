/** What is no control has the focus for once: it becomes no stop of Tab, and a later click on it doesn't take the focus. */
export function holdFocus(place: HTMLElement) {
  if (!place.hasAttribute('tabindex')) {
    place.tabIndex = -1;
    place.addEventListener('blur', () => place.removeAttribute('tabindex'), { once: true });
  }
  place.focus({ preventScroll: true });
}
