import { useState, type ChangeEvent, type ComponentProps, type ReactNode } from 'react';
import { latestDate } from '../../shared/latest-date.ts';
import { formatNumber, readAmount } from '../../words/figures.ts';

/** A control with its label above. A click on the label focuses the control. */
export const Field = ({
  label,
  className = '',
  children,
}: {
  label: ReactNode;
  className?: string;
  children: ReactNode;
}) => (
  <label className={`field ${className}`}>
    <span>{label}</span>
    {children}
  </label>
);

type InputProps = Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'type'>;

/** An on/off switch after its label. */
export const Switch = ({
  label,
  checked,
  onChange,
  disabled,
}: {
  label: ReactNode;
  checked: boolean;
  onChange(isOn: boolean): void;
  disabled?: boolean;
}) => (
  <label className="web-switch">
    <span>{label}</span>
    <span className="toggle">
      <input
        type="checkbox"
        role="switch"
        checked={checked}
        disabled={disabled}
        onChange={({ target }) => onChange(target.checked)}
      />
      <span className="slider" />
    </span>
  </label>
);

interface TickProps {
  label: ReactNode;
  checked: boolean;
  onChange(isOn: boolean): void;
}

/** A checkbox before its label. */
export const Tick = ({ label, checked, onChange }: TickProps) => (
  <label className="web-tick">
    <input type="checkbox" checked={checked} onChange={({ target }) => onChange(target.checked)} />
    {label}
  </label>
);

interface TextInputProps extends InputProps {
  value: string;
  onChange(text: string): void;
  type?: 'text' | 'email' | 'tel' | 'url' | 'date' | 'time' | 'datetime-local' | 'search';
}

/** Text fields take the direction of what is typed in them. */
export const TextInput = ({ onChange, type = 'text', ...rest }: TextInputProps) => (
  <input
    dir={type === 'text' || type === 'search' ? 'auto' : undefined}
    max={latestDate[type]}
    {...rest}
    type={type}
    onChange={({ target }: ChangeEvent<HTMLInputElement>) => onChange(target.value)}
  />
);

interface SearchInputProps extends Omit<TextInputProps, 'type'> {
  label: string;
}

/** A field that narrows a list while the owner types. `SearchForm` searches once it is submitted. */
export const SearchInput = ({ label, ...rest }: SearchInputProps) => (
  <TextInput className="web-search" aria-label={label} placeholder={label} {...rest} type="search" />
);

/**
 * A field for a number, held as text that the caller reads with `readNumber`. The browser's own number field would turn
 * "12,5" into 125 and "1e" into nothing.
 */
export const NumberInput = ({ whole, ...rest }: Omit<TextInputProps, 'type'> & { whole?: boolean }) => (
  <TextInput
    dir="ltr"
    className="web-ltr"
    autoComplete="off"
    {...rest}
    inputMode={whole ? 'numeric' : 'decimal'}
  />
);

/** Reads a typed number, with a decimal comma or point and thousands separators. Undefined for any other text. */
export function readNumber(text: string): number | undefined {
  const [, minus, typed = ''] = /^\s*(-?)(.*)$/.exec(text) ?? [];
  const number = readAmount(typed) ?? Number(typed.trim().replace(',', '.'));
  return typed.trim() && Number.isFinite(number) ? (minus ? -number : number) : undefined;
}

/** A number as text for a field, with the decimal sign of the owner's language. */
export const numberText = (value: number) =>
  formatNumber(1.5).includes(',') ? String(value).replace('.', ',') : String(value);

export interface ParsedInputProps<Value> extends InputProps {
  value: Value;
  /** Undefined for a text that can't be read, which stays in the field. The value doesn't change. */
  parse(text: string): Value | undefined;
  format(value: Value): string;
  onChange(value: NoInfer<Value>): void;
  /** Changes the value only when the field loses the focus, since a half-typed "100" is a valid 10. */
  onlyOnBlur?: boolean;
}

/** A field for a value that isn't text, such as a list. While the field has the focus, it shows the text as typed. */
export function ParsedInput<Value>({
  value,
  parse,
  format,
  onChange,
  onlyOnBlur,
  ...rest
}: ParsedInputProps<Value>) {
  const [typed, setTyped] = useState<string>();
  function take(text = '') {
    const read = parse(text);
    if (read !== undefined) onChange(read);
  }
  return (
    <TextInput
      {...rest}
      value={typed ?? format(value)}
      onChange={(text) => {
        setTyped(text);
        if (!onlyOnBlur) take(text);
      }}
      onBlur={() => {
        if (onlyOnBlur && typed !== undefined) take(typed);
        setTyped(undefined);
      }}
    />
  );
}
