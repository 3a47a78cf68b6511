import { useEffect, useId, useRef, useState } from 'react';
import { Failure, formatCount, formatPlatformTime, Icon, Loaded, useOneAction } from '../../kit/index.ts';
import { useI18n, useRead } from '../../runtime/index.ts';
import { campaignsApi } from './campaigns-api.ts';
import {
  attestationBlocker,
  attestationBody,
  callPurpose,
  campaignErrorText,
  consentCodeText,
  consentSourceLabel,
  consentSummary,
  type ConsentSummary,
} from './consent.ts';
import { workspaceErrorText } from './errors.ts';
import { Choice, Tick } from './form-parts.tsx';
import type { ConsentAttestation, VoiceCampaign, VoiceCampaignSafety } from './records.ts';
import { startSummary } from './start-summary.ts';

interface Props {
  campaign: VoiceCampaign;
  safety: VoiceCampaignSafety;
  /** How many people are still to be called, once that is known. */
  left: number | undefined;
  /** Whether `left` is still being read. The owner can't start before seeing it. */
  isCounting: boolean;
  onCancel(): void;
  /** Whether the campaign is still as shown here. If not, the panel is redrawn. */
  isShown(): Promise<boolean>;
  /** Starts the campaign, and throws if that fails. */
  onConfirmed(): Promise<void>;
  onAddList(): void;
}

const MOST_CONTACTS = 500;

/** What the owner confirms before anybody is called. */
export function ConsentStartPanel(props: Props) {
  const { campaign, left, onCancel, isShown, onConfirmed } = props;
  const speech = useI18n();
  const { say } = speech;
  const read = useRead(`attestation ${campaign.id}`, () => campaignsApi.attestation(campaign.id));
  const { busy, error, setError, run } = useOneAction();
  // the button that opened this panel is disabled now and has lost the focus
  const box = useRef<HTMLElement>(null);
  useEffect(() => box.current?.focus(), []);

  const start = (confirm?: () => Promise<unknown>) =>
    run(async () => {
      try {
        if (!(await isShown())) return;
        await confirm?.();
        await onConfirmed();
      } catch (failure) {
        setError(campaignErrorText(failure, speech) || workspaceErrorText(failure, speech));
        // the platform may have stored the confirmation, or may ask for another one
        await read.reload({ quiet: true });
      }
    });
  return (
    <section ref={box} className="vc-inset" tabIndex={-1} aria-label={say('Consent before starting')}>
      {read.data?.applies !== false && (
        <header className="vc-head">
          <h3>{say('Consent before starting')}</h3>
          <button type="button" className="ghost tiny-btn" aria-label={say('Close')} onClick={onCancel}>
            <Icon name="close" size={14} />
          </button>
        </header>
      )}
      <ul className="vc-sources">
        {startSummary(campaign.config, left, speech).map((line) => (
          <li key={line}>{line}</li>
        ))}
      </ul>
      <Loaded read={read} rows={3} errorText={(failure) => workspaceErrorText(failure, speech)}>
        {(attestation) => {
          const form = { ...props, attestation, busy, error, start };
          if (!attestation.applies) return <StartButtons {...form} />;
          return attestation.valid ? <ConfirmedBefore {...form} /> : <Confirmation {...form} />;
        }}
      </Loaded>
    </section>
  );
}

interface FormProps extends Props {
  attestation: ConsentAttestation;
  busy: boolean;
  error: string;
  /** Starts the campaign. `confirm`, if given, runs before the start. */
  start(confirm?: () => Promise<unknown>): unknown;
}

function ConfirmedBefore(props: FormProps) {
  const { say, lang } = useI18n();
  const { created_at, contacts } = props.attestation.confirmed;
  return (
    <>
      <p>
        {say('Consent was confirmed on {0} for {1} people, and the list has not changed since.', [
          formatPlatformTime(created_at, lang),
          formatCount(contacts, lang),
        ])}
      </p>
      <StartButtons {...props} />
    </>
  );
}

function Confirmation(props: FormProps) {
  const { campaign, attestation, safety, left, onAddList } = props;
  const speech = useI18n();
  const { say } = speech;
  const radios = useId();
  const [purpose, setPurpose] = useState(callPurpose(campaign.config.purpose));
  const [isConfirmed, setConfirmed] = useState(false);
  const contacts = useRead(`consent ${campaign.id} ${left}`, async () =>
    consentSummary(await campaignsApi.contacts(campaign.id, { limit: MOST_CONTACTS })),
  );
  const blocker =
    contacts.data &&
    attestationBlocker({
      ...{ purpose, confirmed: isConfirmed, summary: contacts.data },
      ...{ version: attestation.version, text: attestation.text },
      campaignPurpose: campaign.config.purpose,
      marketingToIsraeli: safety.marketing_to_israeli_numbers,
    });
  const warning = blocker && consentCodeText(blocker, say);
  return (
    <>
      <p>{consentCodeText(attestation.reason, say) || consentCodeText('attestation_required', say)}</p>
      <fieldset className="vc-group">
        <legend>{say('Purpose of the calls')}</legend>
        <Choice
          name={radios}
          checked={purpose === 'service'}
          onChoose={() => setPurpose('service')}
          label={say('Service')}
          line={say('Reminders, confirmations, surveys and follow-ups with customers')}
        />
        <Choice
          name={radios}
          checked={purpose === 'marketing'}
          onChoose={() => setPurpose('marketing')}
          label={say('Marketing')}
          line={say(
            'Offering something for sale. Needs written consent from every person on the list, from the last 12 months.',
          )}
        />
      </fieldset>
      <div>
        <h4>{say('Where the people on the list agreed')}</h4>
        <Loaded read={contacts} rows={1} errorText={(failure) => workspaceErrorText(failure, speech)}>
          {(summary) => <Sources summary={summary} />}
        </Loaded>
        <p className="ns-faint">
          {say(
            'The consent source is set when a list is uploaded. To change it, upload the people again with the right source.',
          )}
        </p>
      </div>
      {attestation.text && (
        <blockquote
          className="vc-statement"
          dir="auto"
          lang={campaign.config.language.startsWith('he') ? 'he' : 'en'}
        >
          {attestation.text}
        </blockquote>
      )}
      <Tick
        label={say('I confirm this statement for this campaign and its current list')}
        checked={isConfirmed}
        onChange={setConfirmed}
      />
      {warning && (
        <p className="voice-warning" role="status">
          {warning}{' '}
          {blocker === 'marketing_consent_source_missing' && (
            <button type="button" className="web-link" onClick={onAddList}>
              {say('Add the list with its consent source')}
            </button>
          )}
        </p>
      )}
      <StartButtons
        {...props}
        isBlocked={blocker !== ''}
        confirm={() => campaignsApi.attest(campaign.id, attestationBody(purpose, attestation.version))}
      />
    </>
  );
}

function Sources({ summary: { total, bySource } }: { summary: ConsentSummary }) {
  const { say, lang } = useI18n();
  return (
    <ul className="vc-sources">
      {Object.entries(bySource).map(([source, count]) => (
        <li key={source}>
          {consentSourceLabel(source, say)} <strong>{formatCount(count, lang)}</strong>
        </li>
      ))}
      {total >= MOST_CONTACTS && (
        <li className="ns-faint">{say('(of the 500 most recently updated people)')}</li>
      )}
    </ul>
  );
}

interface ButtonsProps extends Pick<FormProps, 'isCounting' | 'busy' | 'error' | 'start' | 'onCancel'> {
  isBlocked?: boolean;
  confirm?(): Promise<unknown>;
}

function StartButtons(props: ButtonsProps) {
  const { isBlocked = false, confirm, isCounting, busy, error, start, onCancel } = props;
  const { say } = useI18n();
  return (
    <>
      <Failure>{error}</Failure>
      <div className="ns-row ns-end">
        <button type="button" disabled={busy} onClick={onCancel}>
          {say('Cancel')}
        </button>
        <button
          type="button"
          className="primary"
          disabled={isBlocked || isCounting || busy}
          onClick={() => start(confirm)}
        >
          {busy ? say('Starting…') : confirm ? say('Confirm and start') : say('Start')}
        </button>
      </div>
    </>
  );
}
