import { whenDifferent } from '../../../shared/when-different.ts';
import { h, repaint, type Child } from '../../host/index.ts';

/** Not a field: its button would be drawn anew while it is being pressed. */
const CHOICES = 'select, input[type=checkbox], input[type=radio], input[type=range]';

export interface LivePart {
  node: HTMLElement;
  update(): void;
}

/** A part of a view that is drawn again only when its facts have changed, under the owner's hands. */
export function livePart(className: string, facts: () => unknown, make: () => Child): LivePart {
  const node = h('div', { class: className });
  const changed = whenDifferent();
  const update = () => changed(facts(), () => repaint(node, make));
  // What the owner has set here is a fact too: else the part, drawn for the value before, would miss the way back to it.
  node.addEventListener('change', ({ target }) => {
    if ((target as Element).matches(CHOICES)) update();
  });
  update();
  return { node, update };
}
