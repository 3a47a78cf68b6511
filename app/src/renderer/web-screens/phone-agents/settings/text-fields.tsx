import type { ReactNode } from 'react';
import { Field, ParsedInput, readNumber } from '../../kit/index.ts';

interface TextProps {
  label: ReactNode;
  value: string | undefined;
  onChange(text: string): void;
  rows?: number;
  maxLength?: number;
  placeholder?: string;
}

export const LongText = ({ label, value = '', onChange, rows = 2, ...rest }: TextProps) => (
  <Field label={label}>
    <textarea
      dir="auto"
      {...rest}
      rows={rows}
      value={value}
      onChange={({ target }) => onChange(target.value)}
    />
  </Field>
);

interface WholeProps {
  label: string;
  value: number;
  least: number;
  most: number;
  onChange(value: number): void;
}

/** A field for a whole number. Numbers outside the limits become the nearest limit. */
export const WholeNumber = ({ label, value, least, most, onChange }: WholeProps) => (
  <Field label={label}>
    <ParsedInput
      className="web-ltr"
      dir="ltr"
      inputMode="numeric"
      autoComplete="off"
      value={value}
      format={String}
      parse={(text) => {
        const number = readNumber(text);
        return number === undefined ? undefined : Math.min(most, Math.max(least, Math.round(number)));
      }}
      onChange={onChange}
    />
  </Field>
);
