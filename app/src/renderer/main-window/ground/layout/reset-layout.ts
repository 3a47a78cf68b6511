import { listeners } from '../../../shared/listeners.ts';
import { forgetChoices } from '../../../shared/stored-choices.ts';
import { resetGrips } from './grip.ts';

const reset = listeners();

/** For a pane that stores more than its size: adds a listener, called after the stored choices were deleted. */
export const onLayoutReset = reset.add;

/**
 * Resets the layout. Open panes change at once. For the live team, whose page may not be built yet, only the stored
 * choices are deleted.
 */
export function resetLayout() {
  forgetChoices('qv.team.');
  resetGrips();
  reset.tell();
}
