import { useId, useState } from 'react';
import { Failure, Field, ParsedInput } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { moneyText, parseMoneyMinor } from './money.ts';

interface MoneyLimitProps {
  label: string;
  currency: string;
  /** In hundredths of the currency's unit. */
  amount: number;
  onChange(amount: number): void;
}

/** A limit, typed in the currency's units. Text that is no amount is dropped when the field loses the focus. */
export function MoneyLimitInput({ label, currency, amount, onChange }: MoneyLimitProps) {
  const { say } = useI18n();
  const [isWrong, setWrong] = useState(false);
  const noteId = useId();
  return (
    <div onBlur={() => setWrong(false)}>
      <Field label={`${label} (${currency})`}>
        <ParsedInput
          dir="ltr"
          className="web-ltr"
          inputMode="decimal"
          autoComplete="off"
          aria-invalid={isWrong || undefined}
          aria-describedby={isWrong ? noteId : undefined}
          value={amount}
          format={moneyText}
          parse={parseMoneyMinor}
          onInput={({ currentTarget }) => setWrong(parseMoneyMinor(currentTarget.value) === undefined)}
          onChange={onChange}
          onlyOnBlur
        />
      </Field>
      <Failure id={noteId}>
        {isWrong &&
          say('Enter a positive amount with up to two decimals. The previous value is kept until corrected.')}
      </Failure>
    </div>
  );
}
