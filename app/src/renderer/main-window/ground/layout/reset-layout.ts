import { listeners } from '../../../shared/listeners.ts';
import { forgetChoices } from '../../../shared/stored-choices.ts';
import { resetGrips } from './grip.ts';

const reset = listeners();

/** For a pane that keeps more than its size. What it stored is gone by then. */
export const onLayoutReset = reset.add;

/** Open panes follow at once; the team's, which may not be built yet, start as new. */
export function resetLayout() {
  forgetChoices('qv.team.');
  resetGrips();
  reset.tell();
}
