import { iconEl } from '../look/icons.ts';
import { el } from '../shared/element.ts';

/** An icon and one line of text. Pass a function for a text that follows the app's language. */
export function iconLabel(name: string, text: string | (() => string), tone: '' | 'ok' = ''): HTMLElement {
  const label = el('span', `icon-label ${tone}`.trim());
  const words = el('span', '', text);
  // a list of facts ("a · b") keeps the window's direction, whatever language the first fact is in
  if (typeof text === 'string' && !text.includes(' · ')) words.dir = 'auto';
  label.append(iconEl(name, 15), words);
  return label;
}
