import { iconEl } from '../look/icons.ts';
import { h } from '../shared/h.ts';

/** A "Back" button, which stands above what the owner has opened. */
export const backButton = (text: string, goBack: () => unknown) =>
  h('button.ghost.back-button', { type: 'button', onclick: goBack }, iconEl('chevron', 14), text);
