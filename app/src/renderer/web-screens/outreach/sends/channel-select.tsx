import { Options } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { channelLabel } from './campaign-records.ts';

interface Props {
  label?: string;
  /** The chosen channel; empty for all channels. */
  value: string;
  onChange(channel: string): void;
}

export function ChannelSelect({ label, value, onChange }: Props) {
  const { say } = useI18n();
  return (
    <select
      aria-label={label ?? say('Channel')}
      value={value}
      onChange={({ target }) => onChange(target.value)}
    >
      <option value="">{say('All channels')}</option>
      <Options of={['whatsapp_template', 'sms', 'email'].map((one) => [one, channelLabel(one, say)])} />
    </select>
  );
}
