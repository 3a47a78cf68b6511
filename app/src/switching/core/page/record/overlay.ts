// Describes the topmost layer that is open above the page, such as a dialog or menu.
import { visible } from '../shared/sight.ts';
import { isPlainOverlay, layersFor, OVERLAYS, topmost } from '../shared/stacking.ts';
import { rendered, short } from '../shared/text.ts';
import { cssPath, rectOf } from './common.ts';

export function collectOverlay(all: HTMLElement[]) {
  const named = topmost(layersFor(OVERLAYS).filter(visible));
  if (named) {
    const classes = named.getAttribute('class') ?? '';
    const role =
      named.getAttribute('role') || (/menu|listbox|dropdown|popover/i.test(classes) ? 'menu' : 'dialog');
    const title =
      rendered(named.querySelector('h1, h2, h3, [class*="title" i]')) || named.getAttribute('aria-label');
    return describe(named, /menu|listbox/i.test(role) ? 'menu' : 'dialog', title);
  }
  const plain = all.slice(0, 4000).find((element) => isPlainOverlay(element) && visible(element));
  return plain ? describe(plain, 'dialog', rendered(plain.querySelector('h1, h2, h3'))) : { present: false };
}

const describe = (layer: Element, role: string, title: string | null) => ({
  present: true,
  selector: cssPath(layer),
  role,
  rect: rectOf(layer),
  title: short(title, 100),
});
