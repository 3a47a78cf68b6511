import { useI18n } from '../../runtime/index.ts';
import { LinkField } from '../testing/link-field.tsx';
import type { Named } from './records.ts';

interface ConnectionChoiceProps {
  endpoints: Named[];
  value: string;
  onChange(endpoint: string): void;
}

export function ConnectionChoice({ endpoints, value, onChange }: ConnectionChoiceProps) {
  const { say } = useI18n();
  return (
    <LinkField
      label={say('API connection')}
      value={value}
      options={endpoints}
      placeholder={say('Choose connection…')}
      onChange={onChange}
    />
  );
}
