import { useState } from 'react';
import { Ltr } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { administratorText, type ProviderStatus } from './setup.ts';

interface Props {
  status: ProviderStatus;
  isActive: boolean;
  /** Whether the domain was bought through the platform, so that its records can be added automatically. */
  isBought: boolean;
  running: string;
  /** Whether the connection was checked a moment ago. */
  wasChecked: boolean;
  onConnect(): void;
  onCheck(): void;
  onActivate(): void;
}

/** The steps from saved sender details to a domain that can send. */
export function DomainConnectionGuide(props: Props) {
  const { status, isActive, isBought, running, wasChecked, onConnect, onCheck, onActivate } = props;
  const { say } = useI18n();
  const [copied, setCopied] = useState('');
  const { domain, sender_email } = status.profile;
  const entry = status.domains.find((one) => one.domain === domain);
  const isVerified = entry?.isVerified === true;
  const records = entry?.records ?? [];

  async function copy(text: string) {
    setCopied('');
    await navigator.clipboard.writeText(text).then(
      () => setCopied(say('Copied')),
      () => setCopied(say('Couldn’t copy. Try again.')),
    );
  }
  const steps: [text: string, isDone: boolean, isCurrent: boolean][] = [
    [say('Sender details saved'), true, false],
    [say('Verify domain'), isVerified, !isVerified],
    [say('Enable marketing'), isActive, isVerified && !isActive],
  ];
  const row = (label: string, value: string, at: number) => (
    <div className="ns-row">
      <span className="ns-grow">
        <small className="muted">{label}</small>
        <br />
        <span className="web-ltr msg-code">{value}</span>
      </span>
      <button
        type="button"
        className="ghost"
        aria-label={`${say('Copy')} ${label} ${at + 1}`}
        onClick={() => copy(value)}
      >
        {say('Copy')}
      </button>
    </div>
  );

  return (
    <div className="msg-editor">
      <ol className="msg-steps">
        {steps.map(([text, isDone, isCurrent], at) => (
          <li
            key={at}
            aria-current={isCurrent ? 'step' : undefined}
            className={isCurrent ? undefined : 'muted'}
          >
            {isDone ? '✓ ' : `${at + 1}. `}
            {text}
          </li>
        ))}
      </ol>
      <div className="msg-sender" role="status">
        <div>
          <strong>
            {isActive
              ? say('Domain connected and ready for marketing')
              : isVerified
                ? say('Domain verified — activate your sender next')
                : say('Connect your domain to enable sending')}
          </strong>
          <p>
            <Ltr text={sender_email} />
          </p>
          <p className="ns-faint">
            {isActive
              ? say('Select this sender in campaigns and flows. Setup has not sent any messages.')
              : say(
                  'Buying a domain and saving details are not enough. Verification authorizes us to send from your address.',
                )}
          </p>
        </div>
      </div>
      {!isVerified && (
        <>
          {isBought ? (
            <>
              <strong>{say('Purchased here — we can connect it for you')}</strong>
              <p>
                {say(
                  'Choose automatic connection. We will add verification settings to your domain, then check them. No records to copy.',
                )}
              </p>
              <button
                type="button"
                className="primary"
                disabled={!!running || !records.length}
                onClick={onConnect}
              >
                {say('Connect domain automatically')}
              </button>
            </>
          ) : (
            <>
              <strong>{say('Connect a domain managed by another provider')}</strong>
              <ol className="msg-numbered">
                <li>
                  {say('Sign in where your domain is managed, usually the company you bought it from.')}
                </li>
                <li>
                  {say(
                    'Open “DNS management” or “DNS records” — the settings that connect your domain to services.',
                  )}
                </li>
                <li>
                  {say(
                    'Add the records below. Copy each field exactly; leave TTL at its default if asked. CNAME records must use DNS only, without a proxy.',
                  )}
                </li>
                <li>
                  {say(
                    'Save at your provider and return here to check. Do not delete existing website or mailbox records.',
                  )}
                </li>
              </ol>
              <button
                type="button"
                disabled={!records.length}
                onClick={() => copy(administratorText(domain, records, say))}
              >
                {say('Copy instructions for your domain administrator')}
              </button>
            </>
          )}
          <details className="msg-more" open={!isBought}>
            <summary>{say('Connection records')}</summary>
            {!records.length && (
              <p>{say('Verification records are not available yet. Try checking the connection again.')}</p>
            )}
            {records.map(({ type, name, value }, at) => (
              <div key={at} className="msg-group">
                <strong>{type}</strong>
                {row(say('Record name / Host'), name, at)}
                {row(say('Value / Target'), value, at)}
              </div>
            ))}
          </details>
          <p className="ns-faint">
            {isBought
              ? say(
                  'Connection settings can take time to propagate. Check again later; sending stays disabled until verification succeeds.',
                )
              : say(
                  'Some providers append the domain automatically. Make sure it is not repeated in the record name. DNS updates can take time; sending stays disabled until verification succeeds.',
                )}
          </p>
          <button type="button" disabled={!!running || !entry} onClick={onCheck}>
            {running ? say('Working…') : say('Check connection')}
          </button>
          {wasChecked && <p role="status">{say('The records weren’t found yet. Check again in a while.')}</p>}
        </>
      )}
      {isVerified && !isActive && (
        <button
          type="button"
          className="primary"
          disabled={!!running || !status.isReady || !status.isOffered}
          onClick={onActivate}
        >
          {running === 'activate' ? say('Activating…') : say('Activate domain for marketing')}
        </button>
      )}
      <p className="ns-faint">
        {say(
          'This connection enables sending; it does not create a mailbox. To receive replies, enter an existing mailbox in “Reply-to email”.',
        )}
      </p>
      {copied && <p role="status">{copied}</p>}
    </div>
  );
}
