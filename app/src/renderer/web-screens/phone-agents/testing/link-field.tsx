import { Field, Options, TextInput } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';

interface LinkFieldProps {
  label: string;
  /** The id of the chosen option; empty if none is chosen. */
  value: string | undefined;
  onChange(id: string): void;
  options: { id: string; name: string }[];
  /** The first option, which stands for no choice. */
  placeholder: string;
}

/** A select for things with an id. A chosen id that is no longer offered stays selected. */
export const LinkField = ({ label, value = '', onChange, options, placeholder }: LinkFieldProps) => (
  <Field label={label}>
    <select value={value} onChange={({ target }) => onChange(target.value)}>
      <option value="">{placeholder}</option>
      <Options of={options.map(({ id, name }) => [id, name])} />
      {value && !options.some(({ id }) => id === value) && <option value={value}>{value}</option>}
    </select>
  </Field>
);

/** A condition that holds if the caller's answer for `field` is `equals`. */
export interface RouteCondition {
  field: string;
  equals: string;
}

interface LinkConditionProps {
  /** The condition of a list rule or a handoff. Without one, the rule or handoff applies to every caller. */
  value: RouteCondition[] | undefined;
  onChange(value: RouteCondition[]): void;
  fields: LinkFieldProps['options'];
  required?: boolean;
}

/** Chooses to which callers a rule applies: to all, or to those who gave a certain answer. */
export function LinkCondition({ value: [condition] = [], onChange, fields, required }: LinkConditionProps) {
  const { say } = useI18n();
  return (
    <>
      <LinkField
        label={say('When to route')}
        placeholder={required ? say('Choose a field') : say('Every request')}
        value={condition?.field}
        options={fields}
        onChange={(field) => onChange(field || required ? [{ field, equals: '' }] : [])}
      />
      {condition && (
        <Field label={say('When the answer equals')}>
          <TextInput
            value={condition.equals}
            onChange={(equals) => onChange([{ field: condition.field, equals }])}
          />
        </Field>
      )}
    </>
  );
}
