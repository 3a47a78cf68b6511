import { iconEl } from '../look/icons.ts';
import { h } from '../shared/h.ts';

/** Above a page or a sheet that was opened from a list. */
export const backButton = (text: string, goBack: () => unknown) =>
  h('button.ghost.back-button', { type: 'button', onclick: goBack }, iconEl('chevron', 14), text);
