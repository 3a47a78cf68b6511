import { listeners } from '../../../shared/listeners.ts';
import { forgetChoices } from '../../../shared/stored-choices.ts';
import { resetGrips } from './grip.ts';

const reset = listeners();

/**
 * Called when the layout is reset, for a pane that stores more than its size. By then, the pane's stored choices are
 * already deleted.
 */
export const onLayoutReset = reset.add;

/**
 * Resets the layout. Open panes change at once. The panes of the team may not be built yet, so their stored choices are
 * deleted.
 */
export function resetLayout() {
  forgetChoices('qv.team.');
  resetGrips();
  reset.tell();
}
