import { useEffect, useState } from 'react';
import { route } from '../../../../../shared/platform-path.ts';
import { asList, asRecord, asText } from '../../../../screens/host/index.ts';
import { saveOver } from '../../../../controls/save-over.ts';
import { joined } from '../../../../words/figures.ts';
import {
  deferredFeature,
  EarlierChangesNote,
  Field,
  formatPlatformTime,
  Loaded,
  LockedFields,
  numberText,
  Options,
  Outcome,
  ParsedInput,
  readNumber,
  TextInput,
  Tick,
  useOneAction,
  UserText,
  useWorkingCopy,
  type RunAction,
} from '../../../kit/index.ts';
import { useI18n, useRead, useScreen } from '../../../runtime/index.ts';
import { useAudience } from '../../audience.ts';
import {
  contactValues,
  MARKETING_DATA_TYPES,
  newDefinition,
  partsOf,
  readMarketingData,
  saveBody,
  tokenOf,
  type DataParts,
  type DataType,
  type MarketingData,
  type MarketingDataDefinition,
} from './marketing-records.ts';
import type { AudienceContact } from '../../records.ts';

const TeamNotice = deferredFeature(
  () => import('../../../workflows/team-notice.tsx'),
  () => import('../../../workflows/words/he.json'),
);

interface ValueProps {
  type: DataType;
  value: unknown;
  onChange(value: unknown): void;
  label: string;
}

/** A field for one value, by the value's type. An emptied number gives an empty text. */
function DataValue({ type, value, onChange, label }: ValueProps) {
  if (type === 'boolean') return <Tick label={label} checked={value === true} onChange={onChange} />;
  return (
    <Field label={label} className={type === 'number' ? '' : 'web-long'}>
      {type === 'number' ? (
        <ParsedInput
          dir="ltr"
          className="web-ltr"
          inputMode="decimal"
          value={value}
          format={(given) => (typeof given === 'number' ? numberText(given) : String(given ?? ''))}
          parse={(text) => (text.trim() ? readNumber(text) : '')}
          onChange={onChange}
        />
      ) : (
        <TextInput
          dir="auto"
          type={type === 'url' ? 'url' : 'text'}
          placeholder={type === 'datetime' ? '2026-11-01T18:00:00+02:00' : undefined}
          value={asText(value)}
          onChange={onChange}
        />
      )}
    </Field>
  );
}

/** Settings for merge fields and their values, and a form to notify the team. */
export default function MarketingDataSettings() {
  const { say } = useI18n();
  const { api } = useAudience();
  const { request } = api;
  const read = useRead('marketing data', async () =>
    readMarketingData(await request(route`/api/audience/data`)),
  );
  const [contact, setContact] = useState<AudienceContact>();
  const { busy, notice, error, run } = useOneAction();

  return (
    <div className="aud-form">
      <p className="muted">
        {say(
          'Shared variables for this account’s messages and flows. Contact fields store a separate value per customer.',
        )}
      </p>
      <Loaded read={read}>
        {(stored) => (
          <Fields
            stored={stored}
            onStored={(answer) => read.put(readMarketingData(answer))}
            {...{ contact, setContact, busy, run }}
          />
        )}
      </Loaded>
      <details className="aud-fields">
        <summary>{say('Notify owner or team')}</summary>
        <LockedFields while={busy}>
          <TeamNotice request={request} contactId={contact?.id ?? ''} busy={busy} run={run} />
        </LockedFields>
      </details>
      <Outcome notice={notice} error={error} />
    </div>
  );
}

interface FieldsProps extends Omit<ContactProps, 'held'> {
  /** The data as the platform has it. */
  stored: MarketingData;
  onStored(answer: unknown): void;
}

function Fields({ stored, onStored, contact, setContact, busy, run }: FieldsProps) {
  const { say } = useI18n();
  const { request } = useAudience().api;
  const copy = useWorkingCopy(useScreen().copyOf('message fields', 'all'), () => partsOf(stored.definitions));
  const { mergeRecord } = copy;
  const held = { ...stored, definitions: Object.values(copy.value) };
  useEffect(() => void mergeRecord(partsOf(stored.definitions)), [stored, mergeRecord]);
  const edit = (next: MarketingData) => copy.change(partsOf(next.definitions));

  const save = () =>
    run(async () => {
      let { revision } = stored;
      const outcome = await saveOver<DataParts, unknown>(copy, {
        async read() {
          const there = readMarketingData(await request(route`/api/audience/data`));
          revision = there.revision;
          return partsOf(there.definitions);
        },
        write(parts) {
          const body = saveBody({ definitions: Object.values(parts), revision });
          return request(route`/api/audience/data`, { method: 'PUT', body });
        },
        nameOf: (part) => copy.value[part]?.label || part.replace(/^field /, ''),
        sayValue(_, one) {
          const { label, key, shared, default: usual } = Object(one) as Partial<MarketingDataDefinition>;
          return joined(label, key, String(shared ?? usual ?? '')) || '—';
        },
      });
      if (!outcome) return '';
      onStored(outcome.saved);
      return say('Saved. Messages not yet prepared will use the new values.');
    });
  const restore = (revision: unknown) =>
    run(async () => {
      const body = { revision, expected_revision: stored.revision };
      const answer = await request(route`/api/audience/data/restore`, { method: 'POST', body });
      copy.end();
      onStored(answer);
      return say('Restored as a new revision');
    });

  return (
    <>
      <div className="aud-form">
        <EarlierChangesNote copy={copy} />
        <Definitions held={held} onChange={edit} />
      </div>
      <div className="ns-row">
        <button
          type="button"
          onClick={() => edit({ ...held, definitions: [...held.definitions, newDefinition()] })}
        >
          {say('Add field')}
        </button>
        <button type="button" className="primary" disabled={busy} onClick={save}>
          {say('Save')}
        </button>
      </div>
      <ContactValues {...{ held, contact, setContact, busy, run }} />
      <Preview {...{ contact, busy, run }} />
      <History {...{ held, busy, restore }} />
    </>
  );
}

function Definitions({ held, onChange }: { held: MarketingData; onChange(next: MarketingData): void }) {
  const { say } = useI18n();
  const types: Record<DataType, string> = {
    text: say('Text'),
    number: say('Number'),
    boolean: say('Yes / no'),
    datetime: say('Date and time'),
    url: say('Link'),
  };
  return held.definitions.map((one, at) => {
    const set = (change: Partial<MarketingDataDefinition>) =>
      onChange({ ...held, definitions: held.definitions.with(at, { ...one, ...change }) });
    const isShared = one.scope === 'global';
    return (
      <fieldset key={one.part} className="aud-variable" data-named-row="">
        <legend data-row-name="">{one.label || one.key || say('New field')}</legend>
        <div className="web-grid">
          <Field label={say('Label')}>
            <TextInput value={one.label} onChange={(label) => set({ label })} />
          </Field>
          <Field label={say('Stable key')}>
            <TextInput dir="ltr" className="web-ltr" value={one.key} onChange={(key) => set({ key })} />
          </Field>
          <Field label={say('Scope')}>
            <select
              value={one.scope}
              onChange={({ target }) => set({ scope: target.value as MarketingDataDefinition['scope'] })}
            >
              <option value="global">{say('Account')}</option>
              <option value="contact">{say('Contact')}</option>
            </select>
          </Field>
          <Field label={say('Data type')}>
            <select value={one.type} onChange={({ target }) => set({ type: target.value as DataType })}>
              <Options of={MARKETING_DATA_TYPES.map((type) => [type, types[type]])} />
            </select>
          </Field>
          <DataValue
            type={one.type}
            label={isShared ? say('Shared value') : say('Default value')}
            value={isShared ? one.shared : one.default}
            onChange={(value) => set(isShared ? { shared: value } : { default: value })}
          />
        </div>
        <div className="ns-row">
          <code dir="ltr" className="ns-grow">
            {tokenOf(one)}
          </code>
          <button
            type="button"
            className="ghost"
            onClick={() => onChange({ ...held, definitions: held.definitions.toSpliced(at, 1) })}
          >
            {say('Remove field')}
          </button>
        </div>
      </fieldset>
    );
  });
}

interface ContactProps {
  held: MarketingData;
  contact: AudienceContact | undefined;
  setContact(contact: AudienceContact | undefined): void;
  busy: boolean;
  run: RunAction;
}

function ContactValues({ held, contact, setContact, busy, run }: ContactProps) {
  const { say } = useI18n();
  const { contactWithEmail } = useAudience().api;
  const [email, setEmail] = useState('');
  const find = () =>
    run(async () => {
      const found = await contactWithEmail(email);
      if (!found) throw new Error(say('No unique contact'));
      setContact(found);
    });
  return (
    <details className="aud-fields">
      <summary>{say('Contact values')}</summary>
      <form
        className="ns-row"
        onSubmit={(event) => {
          event.preventDefault();
          void find();
        }}
      >
        <Field label={say('Find by email')}>
          <TextInput data-passing="" dir="ltr" value={email} onChange={setEmail} />
        </Field>
        <button type="submit" disabled={busy}>
          {say('Find')}
        </button>
      </form>
      {contact && <OneContact key={contact.id} {...{ held, contact, setContact, busy, run }} />}
    </details>
  );
}

function OneContact({ held, contact, setContact, busy, run }: ContactProps & { contact: AudienceContact }) {
  const { say } = useI18n();
  const { request, contact: readContact } = useAudience().api;
  const copy = useWorkingCopy(
    useScreen().copyOf('contact values', contact.id, route`/api/audience/contacts/${contact.id}`),
    () => contact.fields,
  );
  const save = () =>
    run(async () => {
      let there = contact;
      const labelOf = (key: string) => held.definitions.find((one) => one.key === key)?.label || key;
      const outcome = await saveOver(copy, {
        read: async () => (there = await readContact(contact.id)).fields,
        write: (fields) =>
          request(route`/api/audience/data/contacts/${contact.id}`, {
            method: 'PUT',
            body: {
              values: contactValues(held.definitions, fields),
              expected_updated_at: there.updated_at,
            },
          }),
        nameOf: labelOf,
        sayValue: (_, value) => String(value ?? '—'),
      });
      if (!outcome) return '';
      copy.end();
      setContact(undefined);
      return say('Contact saved');
    });
  return (
    <div className="aud-form">
      <EarlierChangesNote copy={copy} />
      <LockedFields while={busy}>
        <strong>
          <UserText text={contact.full_name || contact.email} />
        </strong>
        {held.definitions
          .filter(({ scope }) => scope === 'contact')
          .map((one) => (
            <DataValue
              key={one.key}
              type={one.type}
              label={one.label || one.key}
              value={copy.value[one.key]}
              onChange={(value) => copy.set({ [one.key]: value })}
            />
          ))}
        <button type="button" disabled={busy} onClick={save}>
          {say('Save contact')}
        </button>
      </LockedFields>
    </div>
  );
}

function Preview({ contact, busy, run }: Pick<ContactProps, 'contact' | 'busy' | 'run'>) {
  const { say } = useI18n();
  const { request } = useAudience().api;
  const [text, setText] = useState('');
  const [shown, setShown] = useState('');
  const preview = () =>
    run(async () => {
      const body = { payload: { message: text }, contact_id: contact?.id ?? '' };
      const answer = asRecord(await request(route`/api/audience/data/preview`, { method: 'ASK', body }));
      setShown(asText(asRecord(answer.rendered).message));
    });
  return (
    <details className="aud-fields">
      <summary>{say('Preview variables')}</summary>
      <textarea
        data-passing=""
        dir="auto"
        rows={3}
        aria-label={say('Preview variables')}
        placeholder="{{global.webinar_link}}"
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      <button type="button" disabled={busy} onClick={preview}>
        {say('Preview saved data')}
      </button>
      {shown && (
        <p className="aud-rendered" dir="auto">
          {shown}
        </p>
      )}
    </details>
  );
}

interface HistoryProps {
  held: MarketingData;
  busy: boolean;
  restore(revision: unknown): void;
}

function History({ held, busy, restore }: HistoryProps) {
  const { say } = useI18n();
  const [isOpen, setOpen] = useState(false);
  return (
    <details className="aud-fields" onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
      <summary>{say('History and restore')}</summary>
      {isOpen && <Revisions key={String(held.revision)} {...{ held, busy, restore }} />}
    </details>
  );
}

function Revisions({ held, busy, restore }: HistoryProps) {
  const { say, lang } = useI18n();
  const { request } = useAudience().api;
  const read = useRead('revisions', async () =>
    asList(asRecord(await request(route`/api/audience/data/history`)).revisions).map(asRecord),
  );
  return (
    <Loaded read={read} rows={2}>
      {(revisions) => (
        <ul>
          {revisions.map(({ revision, created_at }) => (
            <li key={String(revision)} className="ns-row">
              <span className="ns-grow" data-row-name="">
                {joined(String(revision), formatPlatformTime(asText(created_at), lang))}
              </span>
              <button
                type="button"
                className="ghost"
                disabled={busy || revision === held.revision}
                onClick={() => restore(revision)}
              >
                {say('Restore')}
              </button>
            </li>
          ))}
        </ul>
      )}
    </Loaded>
  );
}
