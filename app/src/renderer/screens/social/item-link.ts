import { h } from '../host/index.ts';
import type { Hub } from './hub.ts';

/** The title of a piece of content (item) as a link to its review. */
export const itemLink = (hub: Hub, item: string, title: string) =>
  h(
    'button.hub-link',
    { type: 'button', onclick: () => hub.openItem(item) },
    h('bdi', { 'data-row-name': '' }, title),
  );
