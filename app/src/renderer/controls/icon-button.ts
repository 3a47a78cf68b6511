import { iconEl } from '../look/icons.ts';
import { button } from '../shared/element.ts';
import { nameControl } from '../shared/localized-nodes.ts';

/** A quiet button with only an icon. `name` is its tooltip and its name for screen readers. */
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
