import { $ } from '../shared/element.ts';
import { closeWorkspace } from './layout/index.ts';

const views = ['view-loading', 'view-connect', 'view-main'] as const;

/** Shows one of the three views that fill the window. No panel goes on behind the other two. */
export function show(shown: (typeof views)[number]) {
  if (shown !== 'view-main') closeWorkspace();
  for (const view of views) $(view).classList.toggle('hidden', view !== shown);
}
