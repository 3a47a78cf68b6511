import { labelled } from '../../controls/fields.ts';
import { h } from '../../shared/h.ts';

/** A control with its label above, and a hint below. */
export function field(label: string, control: HTMLElement, hint?: string): HTMLLabelElement {
  const row = labelled(label, control);
  if (hint) row.append(h('span.ns-faint', hint));
  return row;
}
