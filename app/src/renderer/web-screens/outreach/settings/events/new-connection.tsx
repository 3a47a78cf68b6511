import { useEffect, useRef, type ReactNode } from 'react';
import { messageOf } from '../../../../../shared/error-mark.ts';
import { joined } from '../../../../words/figures.ts';
import { Field, Options, TextInput, Tick } from '../../../kit/index.ts';
import type { MessageTemplate } from '../../../messages/templates.ts';
import { useI18n } from '../../../runtime/index.ts';
import { useAudience } from '../../audience.ts';
import { EVENT_KINDS, type ConnectionForm } from './connection-plan.ts';

interface Props {
  form: ConnectionForm;
  onChange(form: ConnectionForm): void;
  workflows: { id: string; name: string }[];
  /** Approved templates of the chosen sender. */
  templates: MessageTemplate[];
  onTemplates(templates: MessageTemplate[]): void;
  onFailure(text: string): void;
}

const MOST_FIELDS = 50;

/** The form for a new connection: which fields another system sends, and what happens then. */
export function NewConnection({ form, onChange, workflows, templates, onTemplates, onFailure }: Props) {
  const { say } = useI18n();
  const { api, lists, dashboard } = useAudience();
  const { senders = [] } = dashboard.data ?? {};
  const set = (change: Partial<ConnectionForm>) => onChange({ ...form, ...change });
  const latest = useRef({ api, onTemplates, onFailure });
  useEffect(() => void (latest.current = { api, onTemplates, onFailure }));

  useEffect(() => {
    latest.current.onTemplates([]);
    if (!form.sender) return undefined;
    let isWanted = true;
    latest.current.api.writing.officialTemplates(form.sender).then(
      (all) => isWanted && latest.current.onTemplates(all.filter(({ status }) => status === 'APPROVED')),
      (failure: unknown) => isWanted && latest.current.onFailure(messageOf(failure)),
    );
    return () => void (isWanted = false);
  }, [form.sender]);

  const text = (
    key: 'name' | 'identity' | 'email' | 'phone' | 'tags' | 'params',
    label: string,
    more = {},
  ) => (
    <Field label={label}>
      <TextInput
        dir={key === 'name' ? 'auto' : 'ltr'}
        {...more}
        value={form[key]}
        onChange={(value) => set({ [key]: value })}
      />
    </Field>
  );
  const note = (words: string) => <p className="ns-faint">{words}</p>;
  const { fields, observation, conversion } = form;
  const next = form.sendsWelcome ? 'welcome' : form.workflow;

  return (
    <>
      <div className="web-grid">
        {text('name', say('Connection name'))}
        <Field label={say('Target list')}>
          <select value={form.list} onChange={({ target }) => set({ list: target.value })}>
            <option value="">{say('Select a list')}</option>
            <Options of={lists.map(({ id, name }) => [id, name])} />
          </select>
        </Field>
      </div>
      <Field label={say('What happens after joining?')}>
        <select
          value={next}
          onChange={({ target: { value } }) =>
            set({ sendsWelcome: value === 'welcome', workflow: value === 'welcome' ? '' : value })
          }
        >
          <option value="">{say('Add to list only')}</option>
          <option value="welcome">{say('Send a WhatsApp message')}</option>
          <Options of={workflows.map(({ id, name }) => [id, say('Start Flow: {0}', [name])])} />
        </select>
      </Field>
      {form.workflow &&
        note(
          say(
            'The Flow uses its configured entry channel: an email address for email, or a phone number for WhatsApp. Rejoining the same list does not start it again.',
          ),
        )}
      {text('identity', say('Source event identity field'))}
      {note(
        say(
          'Use a stable event ID. Without one, combine comma-separated fields (e.g. list ID and email); repeat registrations with the same combination will count as duplicates.',
        ),
      )}
      <div className="web-grid">
        {text('email', say('Email field path'))}
        {text('phone', say('Phone field path'))}
        {text('tags', say('Source tags path (optional)'), { placeholder: 'person.tags' })}
      </div>
      {note(
        say(
          'Incoming tags are added to existing labels. For example ["Webinar", "Returning customer"]. Leave blank when the source has no tags.',
        ),
      )}
      <fieldset className="aud-variable">
        <legend>{say('Additional contact details')}</legend>
        {fields.map((row, at) => {
          const change = (part: Partial<typeof row>) => set({ fields: fields.with(at, { ...row, ...part }) });
          return (
            <div key={at} className="ns-row">
              <Field label={say('Our field name')}>
                <TextInput placeholder="city" value={row.key} onChange={(key) => change({ key })} />
              </Field>
              <Field label={say('Incoming data path')}>
                <TextInput
                  dir="ltr"
                  placeholder="person.city"
                  value={row.path}
                  onChange={(path) => change({ path })}
                />
              </Field>
              <button
                type="button"
                className="ghost"
                aria-label={say('Remove field {0}', [row.key || at + 1])}
                onClick={() => set({ fields: fields.toSpliced(at, 1) })}
              >
                {say('Remove')}
              </button>
            </div>
          );
        })}
        <button
          type="button"
          disabled={fields.length >= MOST_FIELDS}
          onClick={() => set({ fields: [...fields, { key: '', path: '' }] })}
        >
          {say('Add field')}
        </button>
        {note(
          say(
            'For example city, interest or score. Your agent can configure these mappings. These fields do not change consent or opt-out settings.',
          ),
        )}
      </fieldset>
      <Group
        label={say('Import messaging events from another provider')}
        title={say('Messaging provider data')}
        isOn={form.hasObservation}
        onTurn={(hasObservation) => set({ hasObservation })}
      >
        <ObservationFields value={observation} onChange={(value) => set({ observation: value })} />
      </Group>
      {form.sendsWelcome && (
        <div className="web-grid">
          <Field label={say('WhatsApp sender')}>
            <select
              value={form.sender}
              onChange={({ target }) => set({ sender: target.value, template: '' })}
            >
              <option value="">{say('Select sender')}</option>
              <Options
                of={senders.map(({ id, phone, verified_name, account }) => [
                  id,
                  joined(phone || id, verified_name || account),
                ])}
              />
            </select>
          </Field>
          <Field label={say('Approved template')}>
            <select value={form.template} onChange={({ target }) => set({ template: target.value })}>
              <option value="">{say('Select template')}</option>
              <Options
                of={templates.map(({ name, language }) => [`${name}|${language}`, joined(name, language)])}
              />
            </select>
          </Field>
          {text('params', say('Template parameter values in order (e.g. ["{{first_name}}"])'))}
        </div>
      )}
      <Group
        label={say('Record a purchase, refund or lead in marketing reports')}
        title={say('Conversion data from the connected system')}
        isOn={form.hasConversion}
        onTurn={(hasConversion) => set({ hasConversion })}
      >
        <ConversionFields value={conversion} onChange={(value) => set({ conversion: value })} />
      </Group>
    </>
  );
}

interface GroupProps {
  label: string;
  title: string;
  isOn: boolean;
  onTurn(isOn: boolean): void;
  children: ReactNode;
}

const Group = ({ label, title, isOn, onTurn, children }: GroupProps) => (
  <>
    <Tick label={label} checked={isOn} onChange={onTurn} />
    {isOn && (
      <fieldset className="aud-variable">
        <legend>{title}</legend>
        {children}
      </fieldset>
    )}
  </>
);

interface PathsProps {
  labels: Record<string, string>;
  paths: Record<string, string>;
  onChange(paths: Record<string, string>): void;
}

const Paths = ({ labels, paths, onChange }: PathsProps) => (
  <div className="web-grid">
    {Object.entries(labels).map(([key, label]) => (
      <Field key={key} label={label}>
        <TextInput
          dir="ltr"
          value={paths[key] ?? ''}
          onChange={(path) => onChange({ ...paths, [key]: path })}
        />
      </Field>
    ))}
  </div>
);

interface PartProps<Value> {
  value: Value;
  onChange(value: Value): void;
}

function ObservationFields({ value, onChange }: PartProps<ConnectionForm['observation']>) {
  const { say } = useI18n();
  const set = (change: Partial<typeof value>) => onChange({ ...value, ...change });
  const kinds: Record<(typeof EVENT_KINDS)[number], string> = {
    sent: say('Sent'),
    delivered: say('Delivered'),
    open: say('Email open'),
    click: say('Click'),
    read: say('WhatsApp read'),
    bounce: say('Bounce'),
    complaint: say('Spam complaint'),
    unsubscribe: say('Unsubscribe'),
    failed: say('Failed'),
  };
  return (
    <>
      <p className="ns-faint">
        {say(
          'Import individual events with stable IDs, not aggregate counters. History and analytics label these as external reports.',
        )}
      </p>
      <div className="web-grid">
        <Field label={say('Source account key')}>
          <TextInput
            dir="ltr"
            placeholder="my_email_provider"
            value={value.namespace}
            onChange={(namespace) => set({ namespace })}
          />
        </Field>
        <Field label={say('Event channel')}>
          <select value={value.channel} onChange={({ target }) => set({ channel: target.value })}>
            <option value="email">{say('Email')}</option>
            <option value="whatsapp_template">{say('WhatsApp')}</option>
          </select>
        </Field>
      </div>
      <Paths
        paths={value.paths}
        onChange={(paths) => set({ paths })}
        labels={{
          reference: say('Source event ID'),
          message_ref: say('Source message ID'),
          event_type: say('Event type field'),
          occurred_at: say('Event time with timezone'),
          url: say('Clicked URL (optional)'),
          ip_address: say('Reported IP (optional)'),
          user_agent: say('Reported user agent (optional)'),
        }}
      />
      <details className="aud-fields">
        <summary>{say('Map provider event names')}</summary>
        <Paths paths={value.names} onChange={(names) => set({ names })} labels={kinds} />
      </details>
      <Tick
        label={say('Stop messaging on this channel after an unsubscribe or spam report')}
        checked={value.stopsOnOptOut}
        onChange={(stopsOnOptOut) => set({ stopsOnOptOut })}
      />
      <p className="ns-faint">
        {say(
          'This records the suppression source and stops future sends on the chosen channel. External events never restore permission.',
        )}
      </p>
    </>
  );
}

function ConversionFields({ value, onChange }: PartProps<ConnectionForm['conversion']>) {
  const { say } = useI18n();
  const set = (change: Partial<typeof value>) => onChange({ ...value, ...change });
  return (
    <>
      <div className="web-grid">
        <Field label={say('Source system name (letters, no spaces)')}>
          <TextInput
            dir="ltr"
            placeholder="my_store"
            value={value.namespace}
            onChange={(namespace) => set({ namespace })}
          />
        </Field>
        <Field label={say('Event kind')}>
          <select value={value.kind} onChange={({ target }) => set({ kind: target.value })}>
            <option value="purchase">{say('Purchase')}</option>
            <option value="refund">{say('Refund')}</option>
            <option value="lead">{say('Lead')}</option>
          </select>
        </Field>
      </div>
      <Paths
        paths={value.paths}
        onChange={(paths) => set({ paths })}
        labels={{
          reference: say('Unique reference path'),
          occurred_at: say('Event time path, including timezone'),
          ...(value.kind !== 'lead' && {
            amount: say('Amount path'),
            currency: say('Currency path (e.g. ILS)'),
          }),
          campaign_id: say('Campaign ID path (optional)'),
        }}
      />
      <p className="ns-faint">
        {say(
          'Repeated references are counted once. Use each refund’s own ID. Campaign attribution is checked against your account and contact. Reports show source evidence, not bank confirmation.',
        )}
      </p>
    </>
  );
}
