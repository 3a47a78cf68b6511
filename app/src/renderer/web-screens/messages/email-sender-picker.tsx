import './messages.css';
import { useEffect, useEffectEvent, useState } from 'react';
import { useLocation } from 'react-router';
import { messageOf } from '../../../shared/error-mark.ts';
import { deferredFeature, Failure, Field, formatCount, Icon, Ltr, Options } from '../kit/index.ts';
import { dateFormatter, numberFormatter } from '../runtime/formatters.ts';
import { useI18n, useRead } from '../runtime/index.ts';
import { serverDate } from '../../shared/platform-time.ts';
import {
  defaultSender,
  emailSenderName,
  visibleSenders,
  type EmailSender,
  type readEmailSenders,
} from './email-senders.ts';
import { GmailSenderSetup } from './gmail-sender-setup.tsx';
import type { MessageApi } from './requests.ts';

const DomainArea = deferredFeature(() => import('./domain/domain-area.tsx'));

interface Props {
  api: MessageApi;
  /** The chosen sender's id; empty if none is chosen. */
  value: string;
  /** `isDefault`: the app has filled in a default, which isn't an edit of the owner's. */
  onChange(appId: string, how: { isDefault: boolean }): void;
  /** For a settings page: shows everything at once. In a form, the details are folded away. */
  expanded?: boolean;
}

/** Chooses the sender of an email, and sets it up where needed. */
export function EmailSenderPicker({ api, value, onChange, expanded = false }: Props) {
  const { say } = useI18n();
  const read = useRead('email senders', api.emailSenders);
  const [isOpen, setOpen] = useState(false);
  const senders = read.data?.senders ?? [];
  const chosen = senders.find(({ app_id }) => app_id === value);
  const visible = visibleSenders(senders, value);

  const chooseDefault = useEffectEvent(() => {
    const usual = !value && defaultSender(senders);
    if (usual) onChange(usual.app_id, { isDefault: true });
  });
  useEffect(() => chooseDefault(), [read.data, value]);

  const labelOf = (one: EmailSender) => emailSenderName(one, { say }) + (one.ready ? ' ✓' : '');

  const isSetUp = expanded || isOpen || (!!chosen && !chosen.ready);
  return (
    <section className="msg-editor" aria-label={say('Email sender')}>
      {expanded && read.data?.usage && <EmailUsage usage={read.data.usage} />}
      {(visible.length > 1 || (!!visible.length && !chosen)) && (
        <Field label={say('Email sender')}>
          <select
            // in the settings, the choice only shows a sender's details, so it isn't unsaved work
            data-passing={expanded ? '' : undefined}
            value={chosen ? value : ''}
            onChange={({ target }) => onChange(target.value, { isDefault: false })}
          >
            {!chosen && <option value="">{say('Choose a sender')}</option>}
            <Options of={visible.map((one) => [one.app_id, labelOf(one)])} />
          </select>
        </Field>
      )}
      {!read.data && read.error === undefined && (
        <p className="ns-faint" role="status">
          {say('Checking senders…')}
        </p>
      )}
      <Failure>{read.error !== undefined && messageOf(read.error)}</Failure>
      {chosen && (
        <div className="msg-sender">
          <Icon name={chosen.ready ? 'check' : 'warning'} />
          <div className="ns-grow">
            <strong>{chosen.ready ? say('Ready to send') : say('Connect a sender')}</strong>
            {chosen.sender_email && (
              <p>
                <Ltr text={chosen.sender_email} />
              </p>
            )}
            <p className="ns-faint">
              {chosen.scope === 'account'
                ? say('Available for marketing in your account. No app required.')
                : say('An existing app sender. You can also configure a separate account sender.')}
            </p>
          </div>
          {!expanded && (
            <button type="button" className="ghost" aria-expanded={isSetUp} onClick={() => setOpen(!isOpen)}>
              {say('Sender settings')}
            </button>
          )}
        </div>
      )}
      {chosen && isSetUp && (
        <SenderSetup key={value} api={api} sender={chosen} onChanged={() => read.reload({ quiet: true })} />
      )}
    </section>
  );
}

interface SetupProps {
  api: MessageApi;
  sender: EmailSender;
  onChanged(): Promise<void>;
}

/** Both ways to set up a sender stay as they are while the other one is shown: a purchase or a check may be running. */
function SenderSetup({ api, sender, onChanged }: SetupProps) {
  const { say } = useI18n();
  const { search } = useLocation();
  // the checkout leads back here with `domain_order` in the address
  const hasBought = new URLSearchParams(search).has('domain_order');
  const [way, setWay] = useState<'gmail' | 'domain'>(hasBought ? 'domain' : 'gmail');
  const ways = [
    ['gmail', say('Gmail'), say('Send from your Google account')],
    [
      'domain',
      say('Business domain'),
      say('Connect and verify a sending domain on every plan, including Free'),
    ],
  ] as const;
  return (
    <>
      <div className="msg-ways" role="group" aria-label={say('How to send email')}>
        {ways.map(([id, name, about]) => (
          <button key={id} type="button" aria-pressed={id === way} onClick={() => setWay(id)}>
            <strong>{name}</strong>
            <span>{about}</span>
          </button>
        ))}
      </div>
      <div hidden={way !== 'gmail'}>
        <GmailSenderSetup
          api={api}
          appId={sender.app_id}
          initialValues={sender.configuration}
          onActivated={onChanged}
        />
      </div>
      <div hidden={way !== 'domain'}>
        <DomainArea open={way === 'domain'} api={api} sender={sender} onChanged={onChanged} />
      </div>
    </>
  );
}

type Usage = NonNullable<ReturnType<typeof readEmailSenders>['usage']>;

/** How much the account has sent from its own domains this month, and how much it may send. */
function EmailUsage({ usage }: { usage: Usage }) {
  const { say, lang } = useI18n();
  const gigabytes = (bytes: number) =>
    numberFormatter(lang, { maximumFractionDigits: 3 }).format(bytes / 1e9);
  const resets = serverDate(usage.resetsAt);
  return (
    <div className="msg-group">
      <strong>{say('Monthly domain email allowance')}</strong>
      <p>
        <bdi>
          {formatCount(usage.recipients, lang)} / {formatCount(usage.allowedRecipients, lang)}
        </bdi>{' '}
        {say('recipient sends')}
      </p>
      <p>
        <bdi>
          {gigabytes(usage.bytes)} / {gigabytes(usage.allowedBytes)} GB
        </bdi>
        {!Number.isNaN(resets.getTime()) && (
          <>
            {' · '}
            {say('Resets')} {dateFormatter(lang, { dateStyle: 'medium', timeZone: 'UTC' }).format(resets)}
          </>
        )}
      </p>
      <p className="ns-faint">{say('Shared across the account. No automatic overage charges.')}</p>
      <a href={`/upgrade?email_lang=${encodeURIComponent(lang)}#email-plans`}>
        {say('Allowances and upgrade')}
      </a>
    </div>
  );
}
