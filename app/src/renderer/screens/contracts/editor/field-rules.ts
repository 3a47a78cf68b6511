// Rules for a field: whose answer it can reuse, which answers can show or hide it, and what changes with its type.
import type { Field, InputRule, Spec } from '../records.ts';
import { t } from '../words.ts';

const LINKABLE = ['text', 'multiline', 'email', 'phone', 'number', 'date', 'select', 'radio'];
const SHOWS_OTHERS = ['text', 'select', 'radio', 'checkbox'];

/** Fields into which a signer types text. */
export const isTyped = (type: string) => ['text', 'multiline', 'email', 'phone'].includes(type);
export const isChoice = (type: string) => type === 'select' || type === 'radio';
export const isSigned = (type: string) => type === 'signature' || type === 'initials';

const sameRules = (one: Field, other: Field) =>
  (['min_length', 'max_length', 'min', 'max'] as const).every(
    (rule) => one.input_policy?.[rule] === other.input_policy?.[rule],
  );

/** The fields whose answer can fill this one. */
export function linkSources({ fields }: Spec, field: Field): Field[] {
  if (field.condition || !LINKABLE.includes(field.type)) return [];
  const check = ({ validation = 'auto' }: Field) => validation;
  const options = ({ options: list = [] }: Field) => JSON.stringify(list);
  return fields.filter(
    (one) =>
      one.id !== field.id &&
      one.recipient_id === field.recipient_id &&
      one.type === field.type &&
      check(one) === check(field) &&
      options(one) === options(field) &&
      sameRules(one, field) &&
      !one.condition &&
      !one.linked_to,
  );
}

/** The fields whose answer can decide whether this one is asked. */
export const conditionSources = ({ fields }: Spec, field: Field) =>
  fields.filter(
    (one) =>
      one.id !== field.id &&
      one.recipient_id === field.recipient_id &&
      !one.condition &&
      SHOWS_OTHERS.includes(one.type),
  );

/** The changes that come with a new type. Properties that are undefined here are removed from the field. */
export function withType(field: Field, type: string): Partial<Field> {
  const changes: Partial<Field> = { type, input_policy: {}, validation: 'auto' };
  if (!isChoice(type)) return { ...changes, option_list_source: undefined, options: [] };
  const first = type === 'radio' ? [t('Option 1'), t('Option 2')] : [t('Option 1')];
  return { ...changes, options: field.options?.length ? field.options : first };
}

export interface RuleRow {
  rule: InputRule;
  label: string;
  kind: 'text' | 'lines' | 'number' | 'date' | 'decimal' | 'formats';
  least?: number;
  most?: number;
}

/** The rules that a field of this type can have, in the order in which they are shown. */
export function rulesOf(type: string): RuleRow[] {
  const longest = type === 'multiline' ? 3000 : 500;
  const bound = type === 'date' ? 'date' : 'decimal';
  return [
    { rule: 'help', label: 'Help for the signer', kind: 'lines', most: 400 },
    ...(isTyped(type)
      ? ([
          { rule: 'placeholder', label: 'Example inside the field', kind: 'text', most: 120 },
          { rule: 'min_length', label: 'Minimum characters', kind: 'number', least: 0, most: longest },
          { rule: 'max_length', label: 'Maximum characters', kind: 'number', least: 0, most: longest },
        ] as const)
      : []),
    ...(type === 'date' || type === 'number'
      ? ([
          { rule: 'min', label: 'Minimum value', kind: bound },
          { rule: 'max', label: 'Maximum value', kind: bound },
        ] as const)
      : []),
    ...(type === 'attachment'
      ? ([
          { rule: 'formats', label: 'Allowed file formats', kind: 'formats' },
          { rule: 'max_mb', label: 'Maximum file size in MB', kind: 'number', least: 1, most: 5 },
        ] as const)
      : []),
    { rule: 'order', label: 'Position in the answer list', kind: 'number', least: 0, most: 500 },
  ];
}

export const FORMATS = { 'application/pdf': 'PDF', 'image/jpeg': 'JPEG', 'image/png': 'PNG' };

/** An empty value removes the rule. */
export function setRule(field: Field, rule: InputRule, value: string | number | string[]) {
  const { [rule]: _old, ...others } = field.input_policy ?? {};
  field.input_policy = value === '' ? others : { ...others, [rule]: value };
}
