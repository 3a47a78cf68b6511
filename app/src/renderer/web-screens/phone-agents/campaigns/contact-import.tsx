import { route } from '../../../../shared/platform-path.ts';
import { useState } from 'react';
import {
  Failure,
  Field,
  formatCount,
  Icon,
  Ltr,
  Options,
  Table,
  useOneAction,
  UserText,
  useWorkingCopy,
} from '../../kit/index.ts';
import { useI18n, useScreen } from '../../runtime/index.ts';
import { regionName } from '../numbers/offers.ts';
import { campaignsApi } from './campaigns-api.ts';
import { acceptedConsentSources, consentCodeText, consentSourceLabel } from './consent.ts';
import { isTooLarge, readContactFile, type ChosenList } from './contact-file.ts';
import { workspaceErrorText } from './errors.ts';
import type { Say } from './labels.ts';
import type {
  ContactImportPreview,
  ContactImportResult,
  VoiceCampaign,
  VoiceCampaignSafety,
} from './records.ts';

interface Props {
  campaign: VoiceCampaign;
  safety: VoiceCampaignSafety;
  onClose(): void;
  onAdded(): void;
}

const COUNTRIES = ['IL', 'US', 'GB', 'FR', 'DE'];

/** Adds contacts from a file or from pasted rows. The platform reads them first, for a preview. */
export function ContactImportPanel({ campaign, safety, onClose, onAdded }: Props) {
  const speech = useI18n();
  const { say, lang } = speech;
  const { chooseFiles, copyOf } = useScreen();
  const [file, setFile] = useState<{ name: string; content: ChosenList }>();
  const copy = useWorkingCopy(
    { ...copyOf('contacts of', campaign.id, route`/api/voice-campaigns/${campaign.id}`), isRecord: false },
    () => ({
      ...{ pasted: '', country: 'IL', source: '' },
    }),
  );
  const { pasted, country, source } = copy.value;
  const [preview, setPreview] = useState<ContactImportPreview>();
  const [result, setResult] = useState<ContactImportResult>();
  const { running, busy, error, setError, run } = useOneAction((failure) =>
    workspaceErrorText(failure, speech),
  );

  const isMarketing = campaign.config.purpose === 'marketing';
  const needsSource = safety.applies && isMarketing;

  /** Changes the input, and removes the preview, which was made from the previous input. */
  function set(changes: Partial<typeof copy.value>) {
    copy.set(changes);
    setPreview(undefined);
  }
  function close() {
    copy.end();
    onClose();
  }

  async function choose() {
    const [chosen] = await chooseFiles({ accept: '.csv,.txt,.xlsx' });
    if (!chosen) return;
    setPreview(undefined);
    await run(async () => {
      if (isTooLarge(chosen)) return setError(say('The file is over 7MB. Split it into smaller files.'));
      const content = await readContactFile(chosen).catch(() => undefined);
      if (content) setFile({ name: chosen.name, content });
      else setError(say('Couldn’t read this file. Choose it again.'));
    });
  }

  const list = () => ({
    ...(file?.content ?? { csv: pasted }),
    default_country: country,
    ...(safety.applies && { consent_source: source }),
  });
  const look = () =>
    run(async () => setPreview(await campaignsApi.previewList(campaign.id, list())), 'preview');
  const add = () =>
    run(async () => {
      setResult(await copy.send(() => campaignsApi.addList(campaign.id, list())));
      copy.end();
      onAdded();
    }, 'add');

  if (result)
    return (
      <section className="vc-inset" aria-label={say('Add a contact list')}>
        <p role="status">
          {say(
            'Added {0} contacts. {1} were already listed, {2} are on the do-not-call list, {3} rows could not be read.',
            [result.added, result.duplicates, result.do_not_call, result.invalid_count].map((count) =>
              formatCount(count, lang),
            ),
          )}
        </p>
        <button type="button" className="primary vc-add" autoFocus onClick={onClose}>
          {say('Done')}
        </button>
      </section>
    );

  return (
    <section className="vc-inset" aria-label={say('Add a contact list')}>
      <header className="vc-head">
        <h3>{say('Add a contact list')}</h3>
        <button type="button" className="ghost tiny-btn" aria-label={say('Close')} onClick={close}>
          <Icon name="close" size={14} />
        </button>
      </header>
      <p className="muted">
        {say(
          'An Excel or CSV file with a phone column. Name, consent and time zone columns are detected automatically; every other column is available to the agent and the opening line.',
        )}{' '}
        {campaign.config.require_consent &&
          say('This campaign calls only rows marked yes in a consent column.')}
      </p>
      <fieldset className="vc-fields" disabled={busy}>
        <div className="web-grid">
          <div className="ns-row">
            <button type="button" autoFocus onClick={choose}>
              {file ? <UserText text={file.name} /> : say('Choose a file')}
            </button>
          </div>
          <Field label={say('Country for local numbers')}>
            <select value={country} onChange={({ target }) => set({ country: target.value })}>
              <Options of={COUNTRIES.map((code) => [code, regionName(code, lang)])} />
            </select>
          </Field>
        </div>
        {safety.applies && (
          <SourceField
            value={source}
            onChange={(next) => set({ source: next })}
            isMarketing={isMarketing}
            say={say}
          />
        )}
        {!file && (
          <Field label={say('Or paste rows here (name, phone)')}>
            <textarea
              dir="auto"
              rows={4}
              value={pasted}
              onChange={({ target }) => set({ pasted: target.value })}
            />
          </Field>
        )}
      </fieldset>
      <Failure>{error}</Failure>
      {preview && <Preview preview={preview} />}
      <div className="ns-row ns-end">
        <button type="button" disabled={busy || !(file || pasted.trim())} onClick={look}>
          {running === 'preview' ? say('Checking…') : say('Preview')}
        </button>
        <button
          type="button"
          className="primary"
          disabled={busy || !preview?.valid || (needsSource && !source)}
          onClick={add}
        >
          {running === 'add' ? say('Adding…') : say('Add to campaign')}
        </button>
      </div>
    </section>
  );
}

interface SourceProps {
  value: string;
  onChange(source: string): void;
  isMarketing: boolean;
  say: Say;
}

function SourceField({ value, onChange, isMarketing, say }: SourceProps) {
  const hint = value
    ? say('Everyone on the list is recorded as agreeing, except rows whose consent column says no.')
    : isMarketing
      ? consentCodeText('consent_source_required', say)
      : say('Without a source, consent is read from the list’s consent column, if it has one.');
  return (
    <div>
      <Field
        label={
          isMarketing
            ? say('Where the people on this list agreed to be called (required)')
            : say('Where the people on this list agreed to be called')
        }
      >
        <select value={value} onChange={({ target }) => onChange(target.value)}>
          <option value="">{isMarketing ? say('Choose…') : consentSourceLabel('none', say)}</option>
          <Options of={acceptedConsentSources.map((source) => [source, consentSourceLabel(source, say)])} />
        </select>
      </Field>
      <p className="ns-faint">{hint}</p>
    </div>
  );
}

function reasonText(reason: string, say: Say): string {
  if (reason === 'invalid_timezone') return say('unknown time zone');
  if (reason === 'upload_limit') return say('past 50,000 rows');
  if (reason.startsWith('blocked_destination'))
    return say('a number that is never called: premium-rate, short, emergency or non-geographic');
  return say('invalid phone');
}

function Preview({ preview: { valid, invalid, rows } }: { preview: ContactImportPreview }) {
  const { say, lang } = useI18n();
  const count = (value: number) => [formatCount(value, lang)];
  return (
    <div className="vc-preview">
      <p role="status">
        <strong>{say('{0} valid numbers', count(valid))}</strong>
        {invalid.length > 0 && ` · ${say('{0} rows unreadable', count(invalid.length))}`}
      </p>
      {rows.length > 0 && (
        <Table
          dense
          label={say('Preview')}
          rows={rows}
          columns={[
            { id: 'name', label: say('Name'), cell: ({ name }) => <UserText text={name} /> },
            { id: 'phone', label: say('Phone'), cell: ({ phone }) => <Ltr text={phone} /> },
            { id: 'consent', label: say('Consent'), cell: ({ consent }) => consent && say('Yes') },
            {
              id: 'fields',
              label: say('Other columns'),
              cell: ({ fields }) => <UserText text={fields.join(' · ')} />,
            },
          ]}
        />
      )}
      {invalid.length > 0 && (
        <details>
          <summary>{say('Unreadable rows')}</summary>
          <ul>
            {invalid.map(({ row, value, reason }) => (
              <li key={row}>
                {say('Row')} {row}: <UserText text={value} /> ({reasonText(reason, say)})
              </li>
            ))}
          </ul>
        </details>
      )}
    </div>
  );
}
