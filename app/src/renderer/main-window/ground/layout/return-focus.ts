import { $ } from '../../../shared/element.ts';

/** Call this when a pane closes. If the pane had the focus, `cameFrom` gets it, or the composer if that is gone. */
export function returnFocus(leaving: HTMLElement, cameFrom: Element | null = null) {
  const { activeElement, body } = document;
  if (activeElement !== body && !leaving.contains(activeElement)) return;
  const canReturn = cameFrom instanceof HTMLElement && cameFrom !== body && cameFrom.checkVisibility();
  (canReturn ? cameFrom : $('input')).focus();
}
