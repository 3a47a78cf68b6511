import { listeners } from '../../../shared/listeners.ts';
import { forgetChoices } from '../../../shared/stored-choices.ts';
import { resetGrips } from './grip.ts';

const reset = listeners();

/** For a pane that stores more than its size: adds a listener, called when the owner has reset the layout. */
export const onLayoutReset = reset.add;

/**
 * Resets the layout. Open panes change at once. The chat column beside the live team may not be built yet, so its
 * stored choices are deleted here.
 */
export function resetLayout() {
  forgetChoices('qv.team.');
  resetGrips();
  reset.tell();
}
