import { $ } from '../../../shared/element.ts';

/** Call this when a pane closes. If the pane has the focus, the focus returns to `cameFrom`, else to the composer. */
export function returnFocus(leaving: HTMLElement, cameFrom: Element | null = null) {
  const { activeElement, body } = document;
  if (activeElement !== body && !leaving.contains(activeElement)) return;
  const canReturn = cameFrom instanceof HTMLElement && cameFrom !== body && cameFrom.checkVisibility();
  (canReturn ? cameFrom : $('input')).focus();
}
