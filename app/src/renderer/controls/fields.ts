import { el, type Words } from '../shared/element.ts';

export function labelled(name: Words, field: HTMLElement): HTMLLabelElement {
  const label = el('label', 'field');
  label.append(el('span', '', name), field);
  return label;
}

export function makeToggle(isOn: boolean): { toggle: HTMLElement; box: HTMLInputElement } {
  const box = el('input');
  box.type = 'checkbox';
  box.role = 'switch';
  box.checked = isOn;
  const toggle = el('span', 'toggle');
  toggle.append(box, el('span', 'slider'));
  return { toggle, box };
}

/** An empty line beside a button, for the reason why a change was refused. */
export function failureLine(): HTMLElement {
  const line = el('p', 'failure');
  line.role = 'alert';
  return line;
}
