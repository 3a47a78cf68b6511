import { useMemo, useRef, useState } from 'react';
import { Field, ParsedInput, readNumber, TextInput } from '../kit/index.ts';
import { CompactSelect } from '../messages/compact-select.tsx';
import type { MessageAuthoringOptions } from '../messages/new-whatsapp-message.tsx';
import { localTimeZone } from '../messages/send-times.ts';
import type { MessageTemplate } from '../messages/templates.ts';
import { useI18n } from '../runtime/index.ts';
import { newStep, type CampaignForm } from './campaign-form.ts';
import { SequenceStepsEditor } from './sequence.tsx';
import { zoneName } from './summaries.ts';

interface Props {
  value: CampaignForm;
  onChange(form: CampaignForm): void;
  /** Whether to offer spreading the sending over time. */
  allowPacing: boolean;
  isEditing: boolean;
  templates: MessageTemplate[];
  authoring: MessageAuthoringOptions;
}

export function CampaignTimingFields({
  value,
  onChange,
  allowPacing,
  isEditing,
  templates,
  authoring,
}: Props) {
  const { say, lang } = useI18n();
  const [isOpen, setOpen] = useState(!isEditing);
  const toggle = useRef<HTMLButtonElement>(null);
  const strategy = value.send_strategy || 'immediate';
  const zone = value.send_window_timezone || localTimeZone();
  const set = (changes: Partial<CampaignForm>) =>
    onChange({ ...value, send_window_timezone: zone, ...changes });

  const names: Record<string, string> = {
    immediate: say('Send now'),
    scheduled: say('At a specific date and time'),
    sequence: say('A sequence of sends'),
    spread: say('Spread over hours'),
    window: say('Within a time window'),
  };
  const isOffered = (one: string) => !['spread', 'window'].includes(one) || allowPacing || one === strategy;
  const hasStart = ['scheduled', 'window', 'spread'].includes(strategy);
  const beginsAtOnce = strategy === 'spread' && !isEditing && !value.send_window_start_at;
  const hasEnd = strategy === 'window' || (strategy === 'spread' && isEditing);
  const zones = useMemo(() => zoneOptions(zone, lang), [zone, lang]);

  function choose(next: string) {
    const steps = value.sequence_steps?.length ? value.sequence_steps : [newStep()];
    // the strategy "spread" has a length in hours, so an end time typed for the strategy "window" is dropped
    const end = next === 'spread' ? '' : value.send_window_end_at;
    set({ send_strategy: next, sequence_steps: steps, send_window_end_at: end });
    setOpen(false);
    toggle.current?.focus(); // the pressed button, which has the focus, is about to disappear
  }
  const time = (label: string, key: 'send_window_start_at' | 'send_window_end_at') => (
    <Field label={label}>
      <TextInput
        type="datetime-local"
        required={strategy !== 'spread' || isEditing}
        value={value[key]}
        onChange={(text) => set({ [key]: text })}
      />
    </Field>
  );

  return (
    <div role="group" aria-label={say('When to send?')} className="cmp-timing">
      <div className="ns-row">
        <span className="ns-grow">
          <small className="muted">{say('When to send?')}</small>
          <strong>{names[strategy]}</strong>
        </span>
        {!isEditing && (
          <button
            ref={toggle}
            type="button"
            className="ghost"
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
          >
            {isOpen ? say('Close') : say('Change')}
          </button>
        )}
      </div>
      {isOpen && (
        <div className="segmented">
          {Object.keys(names)
            .filter(isOffered)
            .map((one) => (
              <button key={one} type="button" aria-pressed={one === strategy} onClick={() => choose(one)}>
                {names[one]}
              </button>
            ))}
        </div>
      )}
      {strategy !== 'immediate' && (
        <CompactSelect
          label={say('Timezone')}
          value={zone}
          options={zones}
          onChange={(next) => set({ send_window_timezone: next })}
        />
      )}
      {(hasStart || hasEnd) && (
        <div className="web-grid">
          {hasStart && time(say('Send date and time'), 'send_window_start_at')}
          {hasEnd && time(say('Send window ends'), 'send_window_end_at')}
        </div>
      )}
      {strategy === 'spread' && !isEditing && (
        <Field label={say('Hours')}>
          <ParsedInput
            inputMode="decimal"
            dir="ltr"
            className="web-ltr"
            value={String(value.spread_hours ?? '')}
            parse={readHours}
            format={String}
            onChange={(hours) => set({ spread_hours: hours })}
          />
        </Field>
      )}
      {beginsAtOnce && (
        <p className="ns-faint">{say('Without a date, sending starts right after you confirm.')}</p>
      )}
      {strategy === 'sequence' && <SequenceStepsEditor {...{ value, onChange, templates, authoring }} />}
      {['scheduled', 'sequence'].includes(strategy) && (
        <div className="ns-faint">
          <p>{say('Recipients are refreshed when each send starts, including later registrations.')}</p>
          <p>
            {say('Sending starts at the selected time, subject to send rates and provider availability.')}
          </p>
        </div>
      )}
    </div>
  );
}

const LEAST_HOURS = 0.1;

/** The hours with a decimal point, for the platform. Empty for an empty field, undefined if unreadable or too few. */
function readHours(text: string): string | undefined {
  if (!text.trim()) return '';
  const hours = readNumber(text);
  return hours !== undefined && hours >= LEAST_HOURS ? String(hours) : undefined;
}

const longNames = new Map<string, string>();

/** The name of a time zone in the owner's language. Cached, because the list has some 400 of them. */
function longName(zone: string, lang: string): string {
  const key = `${lang} ${zone}`;
  let name = longNames.get(key);
  if (name === undefined) {
    try {
      const parts = new Intl.DateTimeFormat(lang, { timeZone: zone, timeZoneName: 'longGeneric' });
      name = parts.formatToParts().find(({ type }) => type === 'timeZoneName')?.value ?? zone;
    } catch {
      name = zone; // this computer doesn't know the zone
    }
    longNames.set(key, name);
  }
  return name;
}

const zoneOptions = (chosen: string, lang: string) =>
  [...new Set([chosen, localTimeZone(), 'UTC', ...Intl.supportedValuesOf('timeZone')])].map((zone) => ({
    value: zone,
    label: `${longName(zone, lang)} · ${zoneName(zone)}`,
  }));
