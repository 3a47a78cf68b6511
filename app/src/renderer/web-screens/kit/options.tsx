import type { ReactNode } from 'react';

interface OptionsProps {
  of?: readonly (readonly [value: string | number, text: ReactNode])[];
}

export const Options = ({ of }: OptionsProps) =>
  of?.map(([value, text]) => (
    <option key={value} value={value}>
      {text}
    </option>
  ));
