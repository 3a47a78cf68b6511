import './messages.css';
import { useState } from 'react';
import { messageOf } from '../../../shared/error-mark.ts';
import { isolate } from '../../words/isolate.ts';
import { Failure, Field, formatCount } from '../kit/index.ts';
import { useI18n, useWhileShown, useRead } from '../runtime/index.ts';
import type { MessageForm, MessageProps } from './message-form.ts';
import type { MessageApi } from './requests.ts';

const LONGEST = 1400;

interface Props<Form extends MessageForm> extends MessageProps<Form> {
  /** If missing, no SMS account or phone number can be chosen. */
  api?: MessageApi;
}

export function SmsContentEditor<Form extends MessageForm>({ value, onChange, api }: Props<Form>) {
  const { say, lang } = useI18n();
  const { connection_id = '', from_number = '' } = value.sms_options ?? {};
  const { body_text = '' } = value;
  const read = useRead('sms connections', async () => api?.smsConnections() ?? []);
  const connections = read.data ?? [];
  const [refreshes, setRefreshes] = useState(0);
  const numbers = useSenders(api, connection_id, refreshes);
  const error = read.error ?? numbers.error;
  const change = (changes: MessageForm) => onChange({ ...value, ...changes });

  return (
    <div className="msg-editor">
      <div className="web-grid">
        <Field label={say('SMS account')}>
          <select
            value={connection_id}
            onChange={({ target }) =>
              change({ sms_options: { connection_id: target.value, from_number: '' } })
            }
          >
            <option value="">{say('Choose a Twilio connection')}</option>
            {connection_id && !connections.some(({ id }) => id === connection_id) && (
              <option value={connection_id}>{say('Saved connection unavailable')}</option>
            )}
            {connections.map(({ id, label, status }) => (
              <option key={id} value={id} disabled={status !== 'active'}>
                {label || 'Twilio'}
              </option>
            ))}
          </select>
        </Field>
        <Field label={say('Sender number')}>
          <select
            dir="ltr"
            value={from_number}
            disabled={numbers.isLoading || !connection_id}
            onChange={({ target }) =>
              change({ sms_options: { ...value.sms_options, from_number: target.value } })
            }
          >
            <option value="">{numbers.isLoading ? say('Loading…') : say('Choose a number')}</option>
            {from_number && !numbers.senders.some((one) => one.from_number === from_number) && (
              <option value={from_number}>{from_number}</option>
            )}
            {numbers.senders.map((one) => (
              <option key={one.from_number} value={one.from_number}>
                {isolate(one.from_number)} · {one.label}
              </option>
            ))}
          </select>
        </Field>
      </div>
      {numbers.hasMore && (
        <p className="ns-faint">{say('Showing up to 1,000 numbers for this connection.')}</p>
      )}
      <Failure>{error !== undefined && messageOf(error)}</Failure>
      <div className="ns-row">
        <a
          href={`/connections?connect=twilio&email_lang=${encodeURIComponent(lang)}`}
          target="_blank"
          rel="noopener noreferrer"
        >
          {say('Connect an SMS account')}
        </a>
        <button
          type="button"
          className="ghost"
          onClick={() => {
            setRefreshes(refreshes + 1);
            void read.reload({ quiet: true });
          }}
        >
          {say('Refresh connections')}
        </button>
      </div>
      <Field label={say('Message')}>
        <textarea
          rows={6}
          maxLength={LONGEST}
          dir="auto"
          value={body_text}
          onChange={({ target }) => change({ body_text: target.value })}
        />
      </Field>
      <p className="ns-faint">
        <bdi>{formatCount(body_text.length, lang)}</bdi> / {formatCount(LONGEST, lang)}
      </p>
      <p className="ns-faint">
        {say(
          'Only contacts with SMS permission are eligible. A removal link is added automatically. Twilio pricing depends on destination, language and personalized message length.',
        )}
      </p>
    </div>
  );
}

/** The phone numbers that can send through the chosen connection. Late answers for another connection are ignored. */
function useSenders(api: MessageApi | undefined, connection: string, refreshes: number) {
  const none = { senders: [] as { from_number: string; label: string }[], hasMore: false };
  const key = `${connection} ${refreshes}`;
  const [state, setState] = useState<typeof none & { key: string; error?: unknown }>({ key: '', ...none });
  useWhileShown(
    ({ newest }) => {
      if (!api || !connection) return;
      const isWanted = newest()();
      api.smsSenders(connection).then(
        (answer) => isWanted() && setState({ key, ...answer }),
        (error: unknown) => isWanted() && setState({ key, ...none, error }),
      );
    },
    [api, key],
  );
  const isOwn = state.key === key;
  return { ...(isOwn ? state : { ...none, error: undefined }), isLoading: !!api && !!connection && !isOwn };
}
