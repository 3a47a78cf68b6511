import { $ } from '../../../shared/element.ts';

/** A pane leaves: the focus goes back to where it came from, else to the composer. One that has moved on stays. */
export function returnFocus(leaving: HTMLElement, cameFrom: Element | null = null) {
  const { activeElement, body } = document;
  if (activeElement !== body && !leaving.contains(activeElement)) return;
  const canReturn = cameFrom instanceof HTMLElement && cameFrom !== body && cameFrom.checkVisibility();
  (canReturn ? cameFrom : $('input')).focus();
}
