import { $ } from '../../../shared/element.ts';

/** When a pane closes, returns a focus within it to where it came from, or else to the composer. */
export function returnFocus(leaving: HTMLElement, cameFrom: Element | null = null) {
  const { activeElement, body } = document;
  if (activeElement !== body && !leaving.contains(activeElement)) return;
  const canReturn = cameFrom instanceof HTMLElement && cameFrom !== body && cameFrom.checkVisibility();
  (canReturn ? cameFrom : $('input')).focus();
}
