import { iconEl } from '../look/icons.ts';
import { el } from '../shared/element.ts';

/** An icon and one line of text. A text given as a function follows the window's language. */
export function iconLabel(name: string, text: string | (() => string), tone: '' | 'ok' = ''): HTMLElement {
  const label = el('span', `icon-label ${tone}`.trim());
  const words = el('span', '', text);
  // several facts in a row keep the window's order, whatever the first of them is written in
  if (typeof text === 'string' && !text.includes(' · ')) words.dir = 'auto';
  label.append(iconEl(name, 15), words);
  return label;
}
