import { whenDifferent } from '../../../shared/when-different.ts';
import { h, repaint, type Child } from '../../host/index.ts';

/**
 * The fields after whose change a `livePart` that contains them may be redrawn. Not text fields: they report a change
 * when they lose the focus, perhaps to a button of the same part, which would be replaced while it is pressed.
 */
const CHOICES = 'select, input[type=checkbox], input[type=radio], input[type=range]';

export interface LivePart {
  node: HTMLElement;
  update(): void;
}

/** A part of a view that is redrawn only when its `facts` have changed, so that the owner can keep working in it. */
export function livePart(className: string, facts: () => unknown, make: () => Child): LivePart {
  const node = h('div', { class: className });
  const changed = whenDifferent();
  const update = () => changed(facts(), () => repaint(node, make));
  // also compares after each choice: otherwise, going back to the value that was drawn last would look like no change
  node.addEventListener('change', ({ target }) => {
    if ((target as Element).matches(CHOICES)) update();
  });
  update();
  return { node, update };
}
