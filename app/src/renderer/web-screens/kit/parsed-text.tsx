import { useState } from 'react';
import type { ParsedInputProps } from './fields.tsx';
import { useCopyOf, useWorkingCopy } from './working-copy.ts';

interface Props<Value> extends Pick<ParsedInputProps<Value>, 'value' | 'parse' | 'format' | 'onChange'> {
  /** The field's name in the record. Text that can't be read yet is stored on this computer under this name. */
  name: string;
  rows?: number;
  className?: string;
}

interface Written {
  typed?: string;
}

/** `ParsedInput` with several lines, for JSON and the like. Text that can't be read stays, and is marked. */
export function ParsedText<Value>({ name, value, parse, format, onChange, ...rest }: Props<Value>) {
  const unread = useWorkingCopy(useCopyOf()('unread', name), (): Written => ({}));
  const [typed, setTyped] = useState(unread.value.typed);
  const isWrong = typed !== undefined && parse(typed) === undefined;
  return (
    <textarea
      dir="auto"
      {...rest}
      aria-invalid={isWrong || undefined}
      value={typed ?? format(value)}
      onChange={({ target }) => {
        setTyped(target.value);
        const read = parse(target.value);
        if (read === undefined) return unread.set({ typed: target.value });
        unread.end();
        onChange(read);
      }}
      onBlur={() => !isWrong && setTyped(undefined)}
    />
  );
}
