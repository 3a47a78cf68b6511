import { labelled } from '../../controls/fields.ts';
import { h, type Props } from '../../shared/h.ts';

/** A control with its label above, and a hint below. */
export function field(label: string, control: HTMLElement, hint?: string): HTMLLabelElement {
  const row = labelled(label, control);
  if (hint) row.append(h('span.ns-faint', hint));
  return row;
}

/** A field to search in what is shown. `name` also stands in it while it is empty. */
export const searchInput = (name: string, more: Props = {}): HTMLInputElement =>
  h('input', { type: 'search', dir: 'auto', placeholder: name, ariaLabel: name, ...more });

/** What a form does when the owner sends it. By itself, it would load another page. */
export const whenSubmitted = (send: () => void) => (event: Event) => {
  event.preventDefault();
  send();
};
