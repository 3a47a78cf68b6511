import { whenDifferent } from '../../shared/when-different.ts';
import { h, repaint, type Child } from '../host/index.ts';

/** Pieces of a view that are drawn again only when a fact of theirs has changed, so that no button goes under the pointer. */
export function openParts() {
  const all: (() => void)[] = [];
  return {
    part(spec: string, facts: () => unknown, make: () => Child): HTMLElement {
      const node = h(spec, { tabIndex: -1 }); // it holds the focus when the control that had it is gone
      const when = whenDifferent();
      all.push(() => when(facts(), () => repaint(node, make)));
      return node;
    },
    paint: () => all.forEach((paint) => paint()),
  };
}
