import { $ } from '../shared/element.ts';

const views = ['view-loading', 'view-connect', 'view-main'] as const;

/** Shows one of the three views that fill the window. Whatever stands beside the chat hears that it is left. */
export function show(shown: (typeof views)[number]) {
  if (shown !== 'view-main') window.dispatchEvent(new Event('desktop-panel-leave'));
  for (const view of views) $(view).classList.toggle('hidden', view !== shown);
}
