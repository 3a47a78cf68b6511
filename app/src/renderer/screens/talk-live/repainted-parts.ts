import { whenDifferent } from '../../shared/when-different.ts';
import { h, repaint, type Child } from '../host/index.ts';

/** Parts of a view that are painted again only with new data, so that no button disappears under the pointer. */
export function openRepaintedParts() {
  const all: (() => void)[] = [];
  return {
    part(spec: string, facts: () => unknown, make: () => Child): HTMLElement {
      const node = h(spec, { tabIndex: -1 }); // takes the focus if the focused control disappears
      const when = whenDifferent();
      all.push(() => when(facts(), () => repaint(node, make)));
      return node;
    },
    paint: () => all.forEach((paint) => paint()),
  };
}
