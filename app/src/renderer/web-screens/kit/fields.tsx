import { useState, type ChangeEvent, type ComponentProps, type ReactNode } from 'react';
import { latestDate } from '../../shared/latest-date.ts';
import { formatNumber, readAmount } from '../../words/figures.ts';

/** A control under its name. A click on the name reaches the control. */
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

/** On or off, after its name. */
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

interface TextInputProps extends InputProps {
  value: string;
  onChange(text: string): void;
  type?: 'text' | 'email' | 'tel' | 'url' | 'date' | 'time' | 'datetime-local';
}

/** What people write takes its own direction. */
export const TextInput = ({ onChange, type = 'text', ...rest }: TextInputProps) => (
  <input
    dir={type === 'text' ? 'auto' : undefined}
    max={latestDate[type]}
    {...rest}
    type={type}
    onChange={({ target }: ChangeEvent<HTMLInputElement>) => onChange(target.value)}
  />
);

/**
 * For a number, whose text the caller reads when it is needed. The browser's own number field would make 125 of "12,5",
 * and nothing of "1e".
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

/**
 * A typed number, with a decimal comma or point; thousands may be parted as the owner's language does it. Nothing for an
 * empty text and for what isn't a number.
 */
export function readNumber(text: string): number | undefined {
  const [, minus, typed = ''] = /^\s*(-?)(.*)$/.exec(text) ?? [];
  const number = readAmount(typed) ?? Number(typed.trim().replace(',', '.'));
  return typed.trim() && Number.isFinite(number) ? (minus ? -number : number) : undefined;
}

/** A number in a field, so that it reads the same when it is typed on. */
export const numberText = (value: number) =>
  formatNumber(1.5).includes(',') ? String(value).replace('.', ',') : String(value);

export interface ParsedInputProps<Value> extends InputProps {
  value: Value;
  /** Nothing for a text that can't be read. It stays in the field, and the value as it was. */
  parse(text: string): Value | undefined;
  format(value: Value): string;
  onChange(value: NoInfer<Value>): void;
  /** Takes the value only then: half an amount is another amount. */
  whenLeft?: boolean;
}

/** For a value that isn't its text, such as a list. As long as the field has the focus it shows what was typed. */
export function ParsedInput<Value>({
  value,
  parse,
  format,
  onChange,
  whenLeft,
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
        if (!whenLeft) take(text);
      }}
      onBlur={() => {
        if (whenLeft && typed !== undefined) take(typed);
        setTyped(undefined);
      }}
    />
  );
}
