// The kinds of fields that the forms of steps are made of.
import type { ReactNode } from 'react';
import { Field, Options, ParsedInput, readNumber } from '../../kit/index.ts';

interface SelectProps {
  label: ReactNode;
  value: string;
  options: readonly (readonly [value: string, label: string])[];
  onChange(value: string): void;
  disabled?: boolean;
}

/** A choice from a list. A value that isn't offered any more stays chosen. */
export const Select = ({ label, value, options, onChange, disabled }: SelectProps) => (
  <Field label={label}>
    <select value={value} disabled={disabled} onChange={({ target }) => onChange(target.value)}>
      {!options.some(([one]) => one === value) && <option value={value}>{value}</option>}
      <Options of={options} />
    </select>
  </Field>
);

interface NumberFieldProps {
  label: ReactNode;
  value: unknown;
  onChange(value: number): void;
  least?: number;
  /** The value that an emptied field stands for. */
  empty?: number;
  disabled?: boolean;
}

export const NumberField = ({
  label,
  value,
  onChange,
  least = -Infinity,
  empty = 0,
  disabled,
}: NumberFieldProps) => (
  <Field label={label}>
    <ParsedInput
      inputMode="numeric"
      dir="ltr"
      className="web-ltr"
      disabled={disabled}
      value={typeof value === 'number' || value ? Number(value) : undefined}
      format={(number) => String(number ?? '')}
      parse={(text) => {
        const number = text.trim() ? readNumber(text) : empty;
        return number !== undefined && number >= least ? number : undefined;
      }}
      onChange={(number) => number !== undefined && onChange(number)}
    />
  </Field>
);

interface TextAreaProps {
  label: ReactNode;
  value: string;
  onChange(text: string): void;
  rows?: number;
  maxLength?: number;
}

export const TextArea = ({ label, onChange, rows = 3, ...rest }: TextAreaProps) => (
  <Field label={label}>
    <textarea dir="auto" rows={rows} {...rest} onChange={({ target }) => onChange(target.value)} />
  </Field>
);
