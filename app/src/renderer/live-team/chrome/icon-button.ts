import { h } from '../../shared/h.ts';
import { ico } from '../page/icons.ts';

/** A quiet button with only an icon. `name` is its tooltip and its name for screen readers. */
export const iconButton = (icon: string, name: string, onclick: () => unknown) =>
  h('button.ghost.tiny-btn', { type: 'button', title: name, 'aria-label': name, onclick }, ico(icon));
