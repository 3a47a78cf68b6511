// Filter fields for contacts' activity and numeric fields. Campaigns use them too, to narrow their audience.
import { useState } from 'react';
import {
  Field,
  HelpTip,
  Ltr,
  NumberInput,
  Tick,
  UserText,
  readNumber,
  TextInput,
  useCopyOf,
  useWorkingCopy,
} from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import {
  MOST_NUMERIC,
  newEngagement,
  numericCondition,
  without,
  type AudienceFilters,
  type EngagementCondition,
} from './audience-filters.ts';

interface Props {
  filters: AudienceFilters;
  onChange(filters: AudienceFilters): void;
}

export function EngagementFilterFields({ filters, onChange }: Props) {
  const { say } = useI18n();
  const { engagement } = filters;
  const set = (change: Partial<EngagementCondition>) =>
    onChange({ ...filters, engagement: { ...newEngagement(), ...engagement, ...change } });
  if (!engagement)
    return (
      <fieldset className="aud-fields">
        <legend>{say('Message activity')}</legend>
        <button type="button" onClick={() => set({})}>
          {say('Add activity condition')}
        </button>
      </fieldset>
    );

  const count = (label: string, key: 'min_messages' | 'max_messages', usual: number | null) => (
    <Field label={label}>
      <CountInput
        value={engagement[key] === undefined ? usual : engagement[key]}
        onChange={(value) => set({ [key]: value })}
      />
    </Field>
  );
  return (
    <fieldset className="aud-fields">
      <legend>{say('Message activity')}</legend>
      <div className="web-grid">
        <Field label={say('Observed activity')}>
          <select
            value={engagement.event}
            onChange={({ target }) => set({ event: target.value as EngagementCondition['event'] })}
          >
            <option value="click">{say('Link click')}</option>
            <option value="open">{say('Email open')}</option>
            <option value="delivered">{say('Message delivery')}</option>
            <option value="read">{say('WhatsApp read receipt')}</option>
          </select>
        </Field>
        <Field label={say('Channel')}>
          <select
            value={engagement.channel}
            onChange={({ target }) => set({ channel: target.value as EngagementCondition['channel'] })}
          >
            <option value="">{say('All channels')}</option>
            <option value="email">{say('Email')}</option>
            <option value="whatsapp_template">{say('WhatsApp')}</option>
            <option value="sms">{say('SMS')}</option>
          </select>
        </Field>
        <Field label={say('From')}>
          <TextInput type="date" value={engagement.start} onChange={(start) => set({ start })} />
        </Field>
        <Field label={say('To')}>
          <TextInput type="date" value={engagement.end} onChange={(end) => set({ end })} />
        </Field>
        {count(say('Minimum messages'), 'min_messages', 1)}
        {count(say('Maximum messages (optional)'), 'max_messages', null)}
      </div>
      <Tick
        label={say('Exclude suspected automated activity')}
        checked={engagement.exclude_suspected !== false}
        onChange={(exclude_suspected) => set({ exclude_suspected })}
      />
      {engagement.campaign_id && <p>{say('Selected campaign: {0}', [engagement.campaign_id])}</p>}
      {engagement.url && <Ltr text={engagement.url} />}
      <div className="ns-row">
        <button type="button" className="ghost" onClick={() => onChange(without(filters, 'engagement'))}>
          {say('Remove activity condition')}
        </button>
        <HelpTip label={say('How is activity counted?')}>
          {say(
            'Each message counts once even after repeated clicks. Set both counts to 0 to select contacts without this activity. Dates use event time in UTC. Opens and clicks do not prove human reading.',
          )}
        </HelpTip>
      </div>
    </fieldset>
  );
}

/** A field for a whole number from 0. An empty field gives null. */
function CountInput({ value, onChange }: { value: number | null; onChange(value: number | null): void }) {
  const [typed, setTyped] = useState(value === null ? '' : String(value));
  return (
    <NumberInput
      whole
      value={typed}
      onChange={(text) => {
        if (!/^\d*$/.test(text)) return;
        setTyped(text);
        onChange(readNumber(text) ?? null);
      }}
    />
  );
}

export function NumericFieldFilters({ filters, onChange }: Props) {
  const { say } = useI18n();
  const [isOpen, setOpen] = useState(false);
  const next = useWorkingCopy(useCopyOf()('numeric condition'), () => ({ field: '', min: '', max: '' }));
  const { field, min, max } = next.value;
  const conditions = filters.field_numeric ?? [];
  const condition = conditions.length < MOST_NUMERIC ? numericCondition(field, min, max) : undefined;

  function add() {
    if (!condition) return;
    onChange({ ...filters, field_numeric: [...conditions, condition] });
    next.discard();
  }
  function remove(at: number) {
    const left = conditions.toSpliced(at, 1);
    onChange(left.length ? { ...filters, field_numeric: left } : without(filters, 'field_numeric'));
  }

  const title = say('Filter by score or numeric field');
  return (
    <details
      className="aud-fields"
      open={isOpen || !!conditions.length}
      onToggle={({ currentTarget }) => setOpen(currentTarget.open)}
    >
      <summary>{conditions.length ? `${title} (${conditions.length})` : title}</summary>
      <ul>
        {conditions.map((one, at) => (
          <li key={at} className="ns-row">
            <span>
              <UserText text={one.field} namesRow />
              {': '}
              {[
                one.min !== undefined && say('From {0}', [one.min]),
                one.max !== undefined && say('to {0}', [one.max]),
              ]
                .filter(Boolean)
                .join(' ')}
            </span>
            <button
              type="button"
              className="ghost tiny-btn"
              aria-label={say('Remove condition {0}', [one.field])}
              onClick={() => remove(at)}
            >
              {say('Remove')}
            </button>
          </li>
        ))}
      </ul>
      <div className="web-grid">
        <Field label={say('Custom field name')}>
          <TextInput
            maxLength={100}
            placeholder="lead_score"
            value={field}
            onChange={(text) => next.set({ field: text })}
          />
        </Field>
        <Field label={say('Minimum')}>
          <NumberInput value={min} onChange={(text) => next.set({ min: text })} />
        </Field>
        <Field label={say('Maximum')}>
          <NumberInput value={max} onChange={(text) => next.set({ max: text })} />
        </Field>
      </div>
      <p className="ns-faint">
        {say(
          'All conditions must match. You may set only one bound. Contacts without a numeric value in the field are excluded.',
        )}
      </p>
      <button type="button" disabled={!condition} onClick={add}>
        {say('Add numeric condition')}
      </button>
    </details>
  );
}
