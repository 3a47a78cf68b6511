import { useState } from 'react';
import { messageOf } from '../../../shared/error-mark.ts';
import { saveOver } from '../../controls/save-over.ts';
import {
  Field,
  formatCount,
  LockedFields,
  EarlierChangesNote,
  Outcome,
  TextInput,
  useOneAction,
  useWorkingCopy,
} from '../kit/index.ts';
import { useI18n, useRead, useScreen } from '../runtime/index.ts';
import type { EmailSender, GmailSetup } from './email-senders.ts';
import type { MessageApi } from './requests.ts';

interface Props {
  api: MessageApi;
  appId: string;
  initialValues: EmailSender['configuration'];
  onActivated(): Promise<unknown>;
}

/** Sets up sending through a Google account, which the owner allows in the browser. */
export function GmailSenderSetup({ api, appId, initialValues, onActivated }: Props) {
  const { say, lang } = useI18n();
  const read = useRead(`gmail ${appId}`, api.gmailConnections);
  const copy = useWorkingCopy<GmailSetup>(useScreen().copyOf('gmail sender', appId), () => ({
    ...initialValues,
    accept_permission_based_sending: false,
  }));
  const { value: form, set } = copy;
  const [consentPage, setConsentPage] = useState('');
  const { running, busy, notice, error, run } = useOneAction();
  const isBusy = busy || (!read.data && read.error === undefined);

  const connections = read.data?.connections ?? [];
  const chosen = connections.find(({ connection_id }) => connection_id === form.connection_id);
  const texts = [form.sender_name, form.organization_name, form.postal_address];
  const canActivate =
    !isBusy &&
    !!chosen?.ready &&
    form.accept_permission_based_sending &&
    texts.every((text) => !!text.trim());
  const limit = read.data?.dailyLimit;

  const connect = () => run(async () => setConsentPage(await api.connectGmail()));
  const activate = () =>
    run(async () => {
      const outcome = await saveOver(copy, {
        async read() {
          const { senders } = await api.emailSenders();
          const there = senders.find(({ app_id }) => app_id === appId)?.configuration ?? initialValues;
          return { ...there, accept_permission_based_sending: false };
        },
        write: (next) => api.activateGmail({ app_id: appId, ...next }),
        nameOf: (name) => names[name] ?? say('Connected Gmail account'),
      });
      if (!outcome) return '';
      await onActivated();
      return say('Your Google account is connected, and sends from now on.');
    }, 'activate');

  const names: Record<string, string> = {
    ...{ sender_name: say('Sender name'), organization_name: say('Business name') },
    postal_address: say('Business address'),
  };
  const field = (key: 'sender_name' | 'organization_name' | 'postal_address') => (
    <Field label={names[key]!}>
      <TextInput value={form[key]} onChange={(text) => set({ [key]: text })} />
    </Field>
  );
  const failure = error || (read.error !== undefined && messageOf(read.error));
  return (
    <div className="msg-group">
      <EarlierChangesNote copy={copy} />
      <div role="note">
        <strong>{say('Daily limits, not monthly')}</strong>
        <p className="ns-faint">
          {say(
            'Personal Gmail: generally up to 500 messages/day. Paid Google Workspace: up to 2,000, subject to account and Google limits.',
          )}
        </p>
        {!!limit && (
          <p className="ns-faint">
            {say(
              'Our platform: up to {0} sends per mailbox over 24 hours. Google also counts messages sent elsewhere.',
              [formatCount(limit, lang)],
            )}
          </p>
        )}
      </div>
      <LockedFields while={running === 'activate'}>
        <Field label={say('Connected Gmail account')}>
          <select value={form.connection_id} onChange={({ target }) => set({ connection_id: target.value })}>
            <option value="">{say('Choose an existing connection')}</option>
            {connections.map(({ connection_id, email, label, ready }) => (
              <option key={connection_id} value={connection_id}>
                {email || label}
                {!ready && ` · ${say('Permission check needed')}`}
              </option>
            ))}
          </select>
        </Field>
        {chosen && !chosen.ready && (
          <p role="status">
            {say(
              'This connection is not ready to send. Refresh, or reconnect with email sending permission.',
            )}
          </p>
        )}
        <div className="ns-row">
          <button type="button" disabled={isBusy} onClick={() => run(() => read.reload({ quiet: true }))}>
            {say('Refresh connections')}
          </button>
          <button type="button" disabled={isBusy} onClick={connect}>
            {say('Connect Gmail account')}
          </button>
        </div>
        {/^https:\/\//i.test(consentPage) && (
          <p>
            <a href={consentPage} target="_blank" rel="noopener noreferrer">
              {say('Continue to Google authorization via Composio')}
            </a>
          </p>
        )}
        <p className="ns-faint">
          {say(
            'After authorization, return here and refresh. A suitable existing connection needs no new sign-in.',
          )}
        </p>
        {field('sender_name')}
        {field('organization_name')}
        {field('postal_address')}
        <label className="msg-check">
          <input
            type="checkbox"
            checked={form.accept_permission_based_sending}
            onChange={({ target }) => set({ accept_permission_based_sending: target.checked })}
          />
          <span className="ns-grow">
            {say('I authorize this account for permission-based email with unsubscribe support.')}
          </span>
        </label>
      </LockedFields>
      <p className="ns-faint">
        {say(
          'Google sending limits apply. Messages may be postponed; send acceptance is not delivery confirmation.',
        )}
      </p>
      <div className="ns-row">
        <button type="button" className="primary" disabled={!canActivate} onClick={activate}>
          {say('Activate marketing sender')}
        </button>
      </div>
      <Outcome notice={notice} error={failure || ''} />
    </div>
  );
}
