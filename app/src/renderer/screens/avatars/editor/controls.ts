// Form controls for an avatar's settings. Each is named by its field's path, which the platform's refusals use too.
import { languageOf } from '../../../../shared/languages.ts';
import { asText, h } from '../../host/index.ts';
import { append, input, select, textarea, type Child } from '../../kits/making/index.ts';
import type { Props } from '../../../shared/h.ts';
import { languages } from '../languages.ts';

/** A text field. With `rows` it has several lines. */
export function textBox(
  name: string,
  value: unknown,
  onText: (text: string) => unknown,
  attributes: Props = {},
): HTMLInputElement | HTMLTextAreaElement {
  const box = (attributes.rows ? textarea : input)({
    name,
    value: asText(value),
    ...attributes,
    oninput: () => onText(box.value),
  }) as HTMLInputElement | HTMLTextAreaElement;
  return box;
}

/** A field for a number. An empty field counts as 0. */
export function numberBox(
  name: string,
  value: unknown,
  onNumber: (value: number) => unknown,
  attributes: Props = {},
): HTMLInputElement {
  const box = input({
    name,
    type: 'number',
    value: asText(value),
    ...attributes,
    oninput: () => onNumber(Number(box.value)),
  });
  return box;
}

export function choice(
  name: string,
  options: { value: string; label?: Child }[],
  value: unknown,
  onChoice: (value: string) => unknown,
  attributes: Props = {},
): HTMLSelectElement {
  const list = select(options, asText(value), { name, ...attributes, onchange: () => onChoice(list.value) });
  return list;
}

export const languageChoice = (value: unknown, onChoice: (code: string) => unknown, disabled: boolean) =>
  choice(
    'language',
    languages.map((value) => ({ value, label: languageOf(value)!.name })),
    value,
    onChoice,
    { disabled },
  );

/** A choice between a few values, as buttons. */
export const buttons = <Value extends string>(
  name: string,
  options: [value: Value, label: string][],
  current: string,
  onPick: (value: Value) => unknown,
  isDisabled: (value: Value) => boolean = () => false,
) =>
  h(
    '.segmented.av-choice',
    { role: 'group', ariaLabel: name },
    options.map(([value, label]) =>
      h(
        'button',
        {
          type: 'button',
          ariaPressed: String(value === current),
          disabled: isDisabled(value),
          onclick: () => onPick(value),
        },
        label,
      ),
    ),
  );

export function check(
  name: string,
  label: Child,
  isOn: boolean,
  onChange: (isOn: boolean) => unknown,
  { disabled, hint }: { disabled?: boolean; hint?: string } = {},
): HTMLElement {
  const box: HTMLInputElement = h('input', {
    type: 'checkbox',
    name,
    checked: isOn,
    disabled,
    onchange: () => onChange(box.checked),
  });
  return h('label.ck-check.av-check', box, h('span', label, hint && h('span.ns-faint', hint)));
}

/** Several controls under one heading. A `label` element would belong to only one of them. */
export const group = (name: string, ...children: Child[]) =>
  h('.field', { role: 'group', ariaLabel: name }, h('span', name), children);

/** A folding section. Because of its `key`, it stays open or closed when the tab is drawn again. */
export const fold = (key: string, title: string, isOpen: boolean, ...children: Child[]) =>
  h(
    'details.av-fold',
    { dataset: { fold: key }, open: isOpen },
    h('summary', title),
    append(h('.ns-stack'), ...children),
  );

export const hint = (text: Child) => h('p.ns-faint', text);
