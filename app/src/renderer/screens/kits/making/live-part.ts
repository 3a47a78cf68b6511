import { whenDifferent } from '../../../shared/when-different.ts';
import { h, repaint, type Child } from '../../host/index.ts';

export interface LivePart {
  node: HTMLElement;
  update(): void;
}

/** A part of a view that is drawn again only when its facts have changed, under the owner's hands. */
export function livePart(className: string, facts: () => unknown, make: () => Child): LivePart {
  const node = h('div', { class: className });
  const changed = whenDifferent();
  const update = () => changed(facts(), () => repaint(node, make));
  update();
  return { node, update };
}
