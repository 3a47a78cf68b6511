import { iconEl } from '../look/icons.ts';
import { h } from '../shared/h.ts';

/** The button above a page or a sheet that returns to its list. */
export const backButton = (text: string, goBack: () => unknown) =>
  h('button.ghost.back-button', { type: 'button', onclick: goBack }, iconEl('chevron', 14), text);
