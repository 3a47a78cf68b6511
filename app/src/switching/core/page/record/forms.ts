// Collects forms, groups of fields outside forms, and the details of each field.
import { isSecretField } from '../shared/called.ts';
import { deepQ, rootOf, upOf } from '../shared/deep.ts';
import { controlsOf, idOf } from '../shared/plain.ts';
import { visible } from '../shared/sight.ts';
import { rendered, short } from '../shared/text.ts';
import {
  cssPath,
  hostPrefix,
  inactive,
  labelOf,
  rectOf,
  referenced,
  referencedText,
  selectBehind,
} from './common.ts';
import { fieldLabel, FIELDS } from './field-label.ts';

const RICH_ROLES = ['combobox', 'listbox', 'slider', 'spinbutton'];
const LIMITS = [
  ...['pattern', 'min', 'max', 'minlength', 'maxlength', 'step', 'autocomplete', 'inputmode', 'accept'],
] as const;

type Field = Record<string, unknown> & { type: string };

const roleOf = (element: Element) => element.getAttribute('role') ?? '';
const isEditable = (element: Element) =>
  /^(?:true|plaintext-only|)$/.test(element.getAttribute('contenteditable') ?? '-');

/** Reads a number from a text; `otherwise` if there is none. */
export function numberIn(text: string | null, otherwise?: number): number | undefined {
  const value = Number(text);
  return text?.trim() && Number.isFinite(value) ? value : otherwise;
}

export function collectForms() {
  const claimed = new Set<Element>();
  const forms: object[] = deepQ('form').map((form) => {
    const inside = deepQ(FIELDS, form);
    const associated = controlsOf(form as HTMLFormElement).filter((one) => one.matches(FIELDS));
    const controls = [...new Set([...inside, ...(associated as HTMLElement[])])].filter((one) => {
      const owner = (one as HTMLInputElement).form;
      return !owner || owner === form;
    });
    controls.forEach((one) => claimed.add(one));
    const fields = controls.filter(visible).flatMap(fieldOf);
    return {
      name: short(
        form.getAttribute('name') ||
          form.getAttribute('aria-label') ||
          idOf(form) ||
          rendered(deepQ('legend, h1, h2, h3', form)[0]),
        80,
      ),
      selector: cssPath(form),
      action: form.getAttribute('action') ?? '',
      method: (form.getAttribute('method') || 'get').toLowerCase(),
      target: form.getAttribute('target') ?? '',
      fields,
      submit: submitLabels(form),
      sections: sectionsOf(form),
      rect: rectOf(form),
      empty_reason: fields.length ? '' : 'form-found-but-no-readable-fields',
    };
  });
  return [...forms, ...looseGroups(claimed)];
}

function looseGroups(claimed: Set<Element>) {
  const groups = new Map<Element, HTMLElement[]>();
  for (const control of deepQ(FIELDS)) {
    if (claimed.has(control) || !visible(control)) continue;
    const place = groupOf(control);
    groups.set(place, [...(groups.get(place) ?? []), control]);
  }
  const isRich = (one: Element) => isEditable(one) || RICH_ROLES.includes(roleOf(one));
  return [...groups]
    .filter(([, controls]) => controls.length > 1 || controls.some(isRich))
    .map(([place, controls]) => ({
      name: short(
        place.getAttribute('aria-label') ||
          idOf(place) ||
          rendered(place.querySelector('h1, h2, h3, legend')),
        80,
      ),
      selector: cssPath(place),
      action: '',
      method: '',
      fields: controls.flatMap(fieldOf),
      submit: submitLabels(place),
      sections: sectionsOf(place),
      rect: rectOf(place),
      loose: true,
    }));
}

function groupOf(control: Element): Element {
  let at = upOf(control);
  for (let steps = 0; at && at !== document.body; steps++, at = upOf(at))
    if (steps === 6 || deepQ(FIELDS, at).length >= 3) return at;
  return document.body;
}

const submitLabels = (place: Element) =>
  deepQ('button, input[type=submit], input[type=button], [role=button]', place)
    .filter(visible)
    .map(labelOf)
    .filter(Boolean)
    .slice(0, 8);

const sectionsOf = (place: Element) =>
  deepQ('fieldset legend, h2, h3, h4, .section-title, [class*="section"] > [class*="title"]', place)
    .filter(visible)
    .slice(0, 12)
    .map((one) => short(rendered(one), 60))
    .filter(Boolean);

function typeOf(control: HTMLElement): string {
  if (control instanceof HTMLSelectElement) return 'select';
  if (control instanceof HTMLTextAreaElement) return 'textarea';
  if (control.hasAttribute('contenteditable') && isEditable(control)) return 'contenteditable';
  if (RICH_ROLES.includes(roleOf(control))) return roleOf(control);
  return (control.getAttribute('type') || 'text').toLowerCase();
}

function fieldOf(control: HTMLElement): Field[] {
  const field = control as HTMLInputElement;
  const type = typeOf(control);
  if (type === 'hidden') return [];
  const select = control instanceof HTMLSelectElement ? control : selectBehind(control);
  const record: Field = {
    label: fieldLabel(control),
    name: control.getAttribute('name') || select?.name || control.id,
    type,
    placeholder: short(control.getAttribute('placeholder'), 80),
    required: field.required === true || control.getAttribute('aria-required') === 'true',
    selector: cssPath(control),
    rect: rectOf(control),
    disabled: inactive(control),
    readonly: field.readOnly === true || control.getAttribute('aria-readonly') === 'true',
  };
  for (const name of LIMITS) {
    const value = control.getAttribute(name);
    if (value) record[name] = short(value, 60);
  }
  Object.assign(record, {
    help_text: referencedText(control, 'aria-describedby'),
    error_text: referencedText(control, 'aria-errormessage'),
    invalid: control.getAttribute('aria-invalid') === 'true' || (field.willValidate && !field.validity.valid),
    multiple: field.multiple === true,
  });
  if (select) Object.assign(record, choicesOfSelect(select));
  else if (/^(?:combobox|listbox)$/.test(roleOf(control))) Object.assign(record, choicesOfPopup(control));
  if (type === 'contenteditable') Object.assign(record, editorOf(control));
  if (type === 'radio' || type === 'checkbox') Object.assign(record, groupOfTicks(field));
  if (type === 'range' || /^(?:slider|spinbutton)$/.test(roleOf(control)))
    record['range'] = rangeOf(field, type);
  if (field.list)
    record['options'] = [...field.list.querySelectorAll('option')].slice(0, 40).map(({ value }) => value);
  if (!/^(?:password|file|radio|checkbox)$/.test(type) && !isSecretField(control)) {
    const sample = short(type === 'contenteditable' ? rendered(control) : field.value, 80);
    if (sample) record['value_sample'] = sample;
  }
  return [record];
}

function choicesOfSelect({ options }: HTMLSelectElement) {
  const first = [...options].slice(0, 60);
  const groupOf = (option: Element) => option.closest('optgroup');
  return {
    options: first.map((one) => short(one.textContent, 60)).filter(Boolean),
    option_details: first.map((one) => ({
      label: short(one.textContent, 60),
      group: short(groupOf(one)?.label, 60),
      disabled: one.disabled || groupOf(one)?.disabled === true,
    })),
    option_count: options.length,
    options_truncated: options.length > 60,
  };
}

function choicesOfPopup(control: HTMLElement) {
  const named = [...referenced(control, 'aria-controls'), ...referenced(control, 'aria-owns')].filter(
    visible,
  );
  const popups = [...new Set([...named, ...(roleOf(control) === 'listbox' ? [control] : [])])];
  const choices = [...new Set(popups.flatMap((one) => deepQ('[role=option]', one)))].filter(visible);
  const text = (one: Element) => short(rendered(one) || one.getAttribute('aria-label'), 60);
  const first = choices.slice(0, 60);
  return {
    options: first.map(text),
    option_details: first.map((one) => ({
      label: text(one),
      selected: one.getAttribute('aria-selected') === 'true',
      disabled: inactive(one),
      group: short(one.closest('[role=group]')?.getAttribute('aria-label'), 60),
    })),
    option_count: choices.length,
    options_truncated: choices.length > 60,
    multiple: [control, ...popups].some((one) => one.getAttribute('aria-multiselectable') === 'true'),
    options_state: choices.length ? 'visible' : 'not-expanded-or-unavailable',
  };
}

function editorOf(control: HTMLElement) {
  const parts = deepQ('h1,h2,h3,h4,h5,h6,p,blockquote,ul,ol,li,strong,b,em,i,a,pre,code,table,img', control);
  const names = parts.filter(visible).map(({ tagName }) => tagName.toLowerCase());
  return {
    editor_mode: control.getAttribute('contenteditable') === 'plaintext-only' ? 'plaintext-only' : 'richtext',
    editor_structure: [...new Set(names)].slice(0, 24),
    multiline: control.getAttribute('aria-multiline') !== 'false',
  };
}

function groupOfTicks(field: HTMLInputElement) {
  const alike = `input[name="${CSS.escape(field.name)}"]`;
  const group = field.name
    ? [...rootOf(field).querySelectorAll<HTMLInputElement>(alike)].filter(
        (one) => one.type === field.type && one.form === field.form,
      )
    : [field];
  return {
    options: group.slice(0, 40).map(fieldLabel).filter(Boolean),
    checked: field.checked,
    indeterminate: field.indeterminate,
    group_scope: field.form ? cssPath(field.form) : hostPrefix(field) || 'document',
  };
}

function rangeOf(field: HTMLInputElement, type: string) {
  const isNative = type === 'range';
  const hasEnds = isNative || roleOf(field) === 'slider';
  const read = (name: string, otherwise?: number) =>
    numberIn(field.getAttribute(isNative ? name : `aria-value${name}`), otherwise);
  return {
    min: read('min', hasEnds ? 0 : undefined),
    max: read('max', hasEnds ? 100 : undefined),
    value: isNative ? Number(field.value) : read('now'),
    text: short(field.getAttribute('aria-valuetext'), 120),
    orientation: field.getAttribute('aria-orientation') || 'horizontal',
  };
}
