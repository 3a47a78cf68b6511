// Rules for a field: which answers it can reuse, which can show or hide it, and what changes with its type.
import {
  answerOf,
  fieldFacts,
  isData,
  longestAnswer,
  type Answer,
} from '../../../../shared/contract-fields.ts';
import type { Field, InputRule, Spec } from '../records.ts';
import { t } from '../words.ts';

const sameRules = (one: Field, other: Field) =>
  (['min_length', 'max_length', 'min', 'max'] as const).every(
    (rule) => one.input_policy?.[rule] === other.input_policy?.[rule],
  );

/** The fields whose answer can be reused for `field`. */
export function linkSources({ fields }: Spec, field: Field): Field[] {
  if (field.condition || !isData(field.type)) return [];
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

/** The fields whose answer can decide whether `field` is asked. */
export const conditionSources = ({ fields }: Spec, field: Field) =>
  fields.filter(
    (one) =>
      one.id !== field.id &&
      one.recipient_id === field.recipient_id &&
      !one.condition &&
      fieldFacts(one.type)?.showsOthers,
  );

/** The changes that come with a new type. A property that is undefined in them is removed from the field. */
export function withType(field: Field, type: string): Partial<Field> {
  const changes: Partial<Field> = { type, input_policy: {}, validation: 'auto' };
  if (answerOf(type) !== 'choice') return { ...changes, option_list_source: undefined, options: [] };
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

const between = (kind: 'date' | 'decimal'): RuleRow[] => [
  { rule: 'min', label: 'Minimum value', kind },
  { rule: 'max', label: 'Maximum value', kind },
];

const rulesOfAnswer: Record<Answer, (longest: number) => RuleRow[]> = {
  text: (most) => [
    { rule: 'placeholder', label: 'Example inside the field', kind: 'text', most: 120 },
    { rule: 'min_length', label: 'Minimum characters', kind: 'number', least: 0, most },
    { rule: 'max_length', label: 'Maximum characters', kind: 'number', least: 0, most },
  ],
  date: () => between('date'),
  number: () => between('decimal'),
  file: () => [
    { rule: 'formats', label: 'Allowed file formats', kind: 'formats' },
    { rule: 'max_mb', label: 'Maximum file size in MB', kind: 'number', least: 1, most: 5 },
  ],
  choice: () => [],
  tick: () => [],
  signature: () => [],
};

/** The rules that a field of this type can have, in the order in which they are shown. */
export function rulesOf(type: string): RuleRow[] {
  const answer = answerOf(type);
  return [
    { rule: 'help', label: 'Help for the signer', kind: 'lines', most: 400 },
    ...(answer ? rulesOfAnswer[answer](longestAnswer(type)) : []),
    { rule: 'order', label: 'Position in the answer list', kind: 'number', least: 0, most: 500 },
  ];
}

export const FORMATS = { 'application/pdf': 'PDF', 'image/jpeg': 'JPEG', 'image/png': 'PNG' };

/** Sets a rule of a field. An empty text removes the rule. */
export function setRule(field: Field, rule: InputRule, value: string | number | string[]) {
  const { [rule]: _old, ...others } = field.input_policy ?? {};
  field.input_policy = value === '' ? others : { ...others, [rule]: value };
}
