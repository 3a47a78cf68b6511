// Finds the label of a field in a form.
import { deepQ, rootOf } from '../shared/deep.ts';
import { norm, rendered, short } from '../shared/text.ts';
import { referenced } from './common.ts';

export const FIELDS =
  'input:not([type=hidden]), select, textarea, [contenteditable="true"], [contenteditable="plaintext-only"], ' +
  '[contenteditable=""], [role=combobox], [role=listbox], [role=slider], [role=spinbutton]';
const BUTTONS = 'input[type=submit], input[type=button], input[type=reset], input[type=image]';
const TICKS = 'input[type=radio], input[type=checkbox]';

export const holdsField = (element: Element) => deepQ('input, select, textarea', element).length > 0;

type Reading = () => string | null | undefined;

/** The text after a checkbox or radio button that has no label element. The text ends at the next field. */
function textAfter(control: Element): string {
  const texts: string[] = [];
  for (let at = control.nextSibling; at && texts.join('').length < 80; at = at.nextSibling) {
    if (at instanceof Element && (at.matches('br, input, select, textarea') || holdsField(at))) break;
    texts.push(at instanceof Element ? rendered(at) : at instanceof Text ? at.data : '');
  }
  return texts.join('');
}

export function fieldLabel(control: HTMLElement): string {
  const field = control as HTMLInputElement;
  const around = control.closest('label');
  const given: Reading[] = [
    () => control.id && rendered(rootOf(control).querySelector(`label[for="${CSS.escape(control.id)}"]`)),
    () => control.getAttribute('aria-label'),
    () => referenced(control, 'aria-labelledby').map(rendered).join(' '),
  ];
  const last: Reading[] = [() => control.title, () => field.name];
  // the text before a button or a tick box isn't its label: it belongs to the field or the choice before it
  if (control.matches(BUTTONS)) return firstText([...given, () => field.value, () => field.alt, ...last]);
  if (control.matches(TICKS)) {
    const isOfRow = field.type === 'checkbox';
    const ofRow: Reading[] = isOfRow ? [() => cellBefore(control), () => labelOfPlace(control)] : [];
    const value = control.getAttribute('value');
    const written = () => (isOfRow && SAYS_YES.test(value ?? '') ? '' : value);
    return firstText([
      ...given,
      () => rendered(around),
      () => textAfter(control),
      ...ofRow,
      written,
      ...last,
    ]);
  }
  return firstText([
    ...given,
    // leaves out the field's value, which may be a secret
    () => around && (field.value ? rendered(around).replace(field.value, '') : rendered(around)),
    () => {
      const before = control.previousElementSibling;
      return before?.matches('label, span, div, b, strong') && isPlain(rendered(before))
        ? rendered(before)
        : '';
    },
    () => cellBefore(control),
    () => field.placeholder,
    ...last,
  ]);
}

function firstText(readings: Reading[]): string {
  for (const read of readings) {
    const text = read();
    if (norm(text)) return short(text, 80);
  }
  return '';
}

const isPlain = (text: string) => norm(text) !== '' && norm(text).length < 80;

const SAYS_YES = /^(?:\d|on|true|yes|y)$/i;

/** The text before a control without a label, or before the elements around it, if they have no other control. */
function labelOfPlace(control: Element): string {
  let at = control.parentElement;
  for (let steps = 0; at && steps < 4 && deepQ(FIELDS, at).length === 1; steps++, at = at.parentElement) {
    const before = at.previousElementSibling;
    if (before) return isPlain(rendered(before)) && !holdsField(before) ? rendered(before) : '';
  }
  return '';
}

function cellBefore(control: Element): string {
  const cell = control.closest('td, th, div, li');
  const before = cell?.previousElementSibling;
  const isLabel = before && isPlain(rendered(before)) && !holdsField(before);
  return isLabel ? rendered(before) : rendered(cell?.querySelector('label'));
}
