import { $ } from '../../shared/element.ts';
import { listeners } from '../../shared/listeners.ts';
import { giveMainArea } from './layout/index.ts';

const views = ['view-loading', 'view-connect', 'view-main'] as const;
type View = (typeof views)[number];

const changed = listeners();
let current: View = 'view-loading';

export const shownView = () => current;
export const onViewShown = changed.add;

/** Shows one of the three views that fill the window. Any but the main view also closes panels and screens. */
export function show(shown: View) {
  if (shown !== 'view-main') giveMainArea('chat');
  current = shown;
  for (const view of views) $(view).classList.toggle('hidden', view !== shown);
  changed.tell();
}
