import { iconEl } from '../look/icons.ts';
import { button } from '../shared/element.ts';
import { nameControl } from '../shared/localized-nodes.ts';

/** A quiet button that shows an icon alone; `name` is its tooltip and what a screen reader says. */
export function iconButton(
  icon: string,
  name: () => string,
  onClick: () => unknown,
  size = 14,
): HTMLButtonElement {
  const made = button('ghost tiny-btn', undefined, onClick);
  made.append(iconEl(icon, size));
  return nameControl(made, name);
}
