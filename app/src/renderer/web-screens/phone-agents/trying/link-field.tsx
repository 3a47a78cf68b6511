import { Field, TextInput } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';

interface LinkFieldProps {
  label: string;
  /** An id, or nothing. */
  value: string | undefined;
  onChange(id: string): void;
  options: { id: string; name: string }[];
  /** The first choice, which has no id. */
  placeholder: string;
}

/** A choice among things that have an id. One that isn't offered anymore stays chosen, by its id. */
export const LinkField = ({ label, value = '', onChange, options, placeholder }: LinkFieldProps) => (
  <Field label={label}>
    <select value={value} onChange={({ target }) => onChange(target.value)}>
      <option value="">{placeholder}</option>
      {options.map(({ id, name }) => (
        <option key={id} value={id}>
          {name}
        </option>
      ))}
      {value && !options.some(({ id }) => id === value) && <option value={value}>{value}</option>}
    </select>
  </Field>
);

/** An answer that a request must have. */
export interface RouteCondition {
  /** The key of a field. */
  field: string;
  equals: string;
}

interface LinkConditionProps {
  /** Every request where there is none. */
  value: RouteCondition[] | undefined;
  onChange(value: RouteCondition[]): void;
  fields: LinkFieldProps['options'];
  required?: boolean;
}

/** Which requests take a route: all, or those with a certain answer. */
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
