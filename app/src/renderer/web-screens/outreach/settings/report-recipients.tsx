import { useEffect } from 'react';
import { messageOf } from '../../../../shared/error-mark.ts';
import { saveOver } from '../../../controls/save-over.ts';
import { route } from '../../../../shared/platform-path.ts';
import { asList, asRecord, asText, texts } from '../../../screens/host/index.ts';
import { joined } from '../../../words/figures.ts';
import {
  EarlierChangesNote,
  ErrorLine,
  Failure,
  Field,
  HelpTip,
  Options,
  Outcome,
  Placeholder,
  Switch,
  useOneAction,
  useRowsOnScroll,
  UserText,
  useWorkingCopy,
} from '../../kit/index.ts';
import { useI18n, useRead, useScreen, type Speech } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';
import type { Requester } from '../requests.ts';
import { splitRecipientList } from './recipient-list.ts';

interface Form {
  enabled: boolean;
  emailsText: string;
  phonesText: string;
  sender_phone_number_id: string;
}

const readDelivery = (value: unknown) =>
  texts(
    value,
    ...(['id', 'campaign_name', 'recipient', 'channel', 'status', 'delivery_status'] as const),
    ...(['error', 'delivery_error'] as const),
  );

const reportApi = (request: Requester) => ({
  async read() {
    const { settings, reports } = asRecord(await request(route`/api/audience/report-settings`));
    const { enabled, emails, phones } = asRecord(settings);
    return {
      enabled: enabled === true,
      emails: asList(emails).map(asText),
      phones: asList(phones).map(asText),
      sender_phone_number_id: asText(asRecord(settings).sender_phone_number_id),
      reports: asList(reports).map(readDelivery),
    };
  },
  async save(body: object) {
    const answer = await request(route`/api/audience/report-settings`, { method: 'PUT', body });
    return asText(asRecord(asRecord(answer).settings).template_status);
  },
  ownEmail: async () => asText(asRecord(asRecord(await request(route`/api/auth/me`)).user).email),
});

const deliveryWords = (say: Speech['say']): Record<string, string> => ({
  queued: say('Queued'),
  retry: say('Trying again'),
  sending: say('Sending'),
  accepted: say('Accepted for sending'),
  queued_email: say('Queued for email'),
  sent: say('Sent'),
  delivered: say('Delivered'),
  read: say('Read'),
  failed: say('Failed'),
  unknown: say('Not confirmed'),
  cancelled: say('Canceled'),
});

type Settings = Awaited<ReturnType<ReturnType<typeof reportApi>['read']>>;

const formOf = ({ enabled, emails, phones, sender_phone_number_id }: Settings, own: string): Form => ({
  ...{ enabled, sender_phone_number_id },
  emailsText: emails.join('\n') || own,
  phonesText: phones.join('\n'),
});

/** Who gets the report after each campaign. */
export default function ReportRecipientsSettings() {
  const { say } = useI18n();
  const { api } = useAudience();
  const calls = reportApi(api.request);
  const read = useRead('reports', async () => {
    // if no recipient is stored, the owner's own address is offered
    const [answer, own] = await Promise.all([calls.read(), calls.ownEmail().catch(() => '')]);
    return { form: formOf(answer, own), offered: answer.emails.length ? '' : own, reports: answer.reports };
  });
  const { rows, list } = useRowsOnScroll(read.data?.reports ?? []);
  const readError = read.error !== undefined && messageOf(read.error);
  return (
    <>
      <div className="ns-row">
        <h2>{say('Campaign reports')}</h2>
        <HelpTip label={say('About campaign reports')}>
          {say(
            'After each campaign, a report is sent automatically. The same people hear of sending and delivery failures, from our own WhatsApp number, even when yours isn’t connected.',
          )}
        </HelpTip>
      </div>
      {!read.data &&
        (readError ? <ErrorLine text={readError} onRetry={() => read.reload()} /> : <Placeholder />)}
      {read.data && <Recipients stored={read.data.form} offered={read.data.offered} calls={calls} />}
      <details className="aud-fields">
        <summary>{say('Sent reports')}</summary>
        <div className="ns-row">
          <button type="button" onClick={() => read.reload({ quiet: true })}>
            {say('Refresh')}
          </button>
          <HelpTip label={say('About delivery data')}>
            {say('Shows the latest update from the mail service or WhatsApp. It may arrive with a delay.')}
          </HelpTip>
        </div>
        <Failure>{read.data && readError}</Failure>
        {rows.length ? (
          <ul className="aud-timeline" ref={list}>
            {rows.map((one) => {
              const state = one.delivery_status || one.status;
              const problem = one.delivery_error || one.error;
              return (
                <li key={one.id}>
                  <strong>
                    <UserText text={one.campaign_name} />
                  </strong>
                  <span>
                    <bdi>{one.recipient}</bdi> ·{' '}
                    {joined(
                      one.channel.startsWith('email') ? say('Email') : say('WhatsApp'),
                      deliveryWords(say)[state] ?? state,
                    )}
                  </span>
                  {problem && (
                    <span className="failure" dir="auto">
                      {problem}
                    </span>
                  )}
                </li>
              );
            })}
          </ul>
        ) : (
          <p className="muted">{say('No reports have been sent yet.')}</p>
        )}
      </details>
    </>
  );
}

interface RecipientsProps {
  /** The settings as the platform has them. */
  stored: Form;
  /** The owner's own address if no recipient is stored, else empty. */
  offered: string;
  calls: ReturnType<typeof reportApi>;
}

function Recipients({ stored, offered, calls }: RecipientsProps) {
  const { say, lang } = useI18n();
  const { dashboard } = useAudience();
  const copy = useWorkingCopy(useScreen().copyOf('report recipients', 'all'), () => stored);
  const { value: form, mergeRecord } = copy;
  const { busy, error, notice, run } = useOneAction();
  useEffect(() => void mergeRecord(stored), [stored, mergeRecord]);

  const names: Record<keyof Form, string> = {
    enabled: say('Send a report after each campaign'),
    emailsText: say('Email addresses'),
    phonesText: say('Phone numbers'),
    sender_phone_number_id: say('Send from'),
  };
  const send = () =>
    run(async () => {
      const outcome = await saveOver(copy, {
        read: async () => formOf(await calls.read(), offered),
        write: ({ enabled, emailsText, phonesText, sender_phone_number_id }) =>
          calls.save({
            ...{ enabled, emails: splitRecipientList(emailsText), phones: splitRecipientList(phonesText) },
            ...{ language: lang === 'he' ? 'he' : 'en', sender_phone_number_id },
          }),
        nameOf: (field) => names[field as keyof Form],
        sayValue: (_, value) => (typeof value === 'boolean' ? (value ? '✓' : '—') : String(value)),
      });
      if (!outcome) return '';
      return outcome.saved && outcome.saved !== 'APPROVED'
        ? say('Saved. Reports on WhatsApp start once their template is approved.')
        : say('Recipients saved');
    });
  const list = (key: 'emailsText' | 'phonesText', label: string, example: string) => (
    <Field label={label}>
      <textarea
        rows={3}
        dir="ltr"
        placeholder={example}
        value={form[key]}
        onChange={({ target }) => copy.set({ [key]: target.value })}
      />
    </Field>
  );
  return (
    <form
      className="ns-stack"
      onSubmit={(event) => {
        event.preventDefault();
        void send();
      }}
    >
      <Outcome notice={notice} error={error} />
      <EarlierChangesNote copy={copy} />
      <Switch label={names.enabled} checked={form.enabled} onChange={(enabled) => copy.set({ enabled })} />
      <div className="web-grid">
        {list('emailsText', say('Email addresses'), 'name@example.com')}
        {list('phonesText', say('Phone numbers'), '+1 555 0123')}
      </div>
      <Field label={say('Send from')}>
        <select
          value={form.sender_phone_number_id}
          onChange={({ target }) => copy.set({ sender_phone_number_id: target.value })}
        >
          <option value="">{say('Choose a WhatsApp number')}</option>
          <Options
            of={dashboard.data?.senders.map((one) => [
              one.id,
              joined(one.verified_name || one.account_alias, one.phone),
            ])}
          />
        </select>
      </Field>
      <div className="ns-row">
        <button type="submit" className="primary" disabled={busy}>
          {busy ? say('Saving…') : say('Save')}
        </button>
        <HelpTip label={say('About report recipients')}>
          {say('One on each line. Phone numbers need their country code.')}
        </HelpTip>
      </div>
    </form>
  );
}
