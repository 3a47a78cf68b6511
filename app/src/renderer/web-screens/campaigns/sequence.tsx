import { memo, useRef, useState } from 'react';
import {
  Field,
  numberText,
  ParsedInput,
  readNumber,
  RecordAround,
  TextInput,
  useCopyOf,
} from '../kit/index.ts';
import { CompactSelect } from '../messages/compact-select.tsx';
import { MessageContentEditor } from '../messages/message-content-editor.tsx';
import type { MessageForm } from '../messages/message-form.ts';
import type { MessageAuthoringOptions } from '../messages/new-whatsapp-message.tsx';
import { MOST_SENDS } from '../messages/send-schedule.ts';
import type { MessageTemplate } from '../messages/templates.ts';
import { useI18n } from '../runtime/index.ts';
import { newStep, type CampaignForm, type CampaignStep } from './campaign-form.ts';

const LONGEST_SMS = 1400;

interface Props {
  value: CampaignForm;
  onChange(form: CampaignForm): void;
  templates: MessageTemplate[];
  authoring: MessageAuthoringOptions;
}

/** Up to 24 sends, each with a time of its own and, where the owner wants it, its own message. */
export function SequenceStepsEditor({ value, onChange, templates, authoring }: Props) {
  const { say } = useI18n();
  const steps = value.sequence_steps ?? [];
  const latest = useRef({ value, onChange, authoring });
  latest.current = { value, onChange, authoring };

  // sends have no ids; with these keys, the sends after a removed one keep their fields
  const keys = useRef({ all: [] as number[], next: 0 });
  while (keys.current.all.length < steps.length) keys.current.all.push(keys.current.next++);

  const [edits] = useState(() => {
    const put = (change: (all: CampaignStep[]) => CampaignStep[]) => {
      const { value: now, onChange: tell } = latest.current;
      tell({ ...now, sequence_steps: change(now.sequence_steps ?? []) });
    };
    return {
      patch: (at: number, changes: Partial<CampaignStep>) =>
        put((all) => all.map((one, index) => (index === at ? { ...one, ...changes } : one))),
      remove(at: number) {
        keys.current.all.splice(at, 1);
        put((all) => all.toSpliced(at, 1));
      },
      add: () => put((all) => [...all, newStep()]),
      startContent: () => startingContent(latest.current.value),
      authoring: () => latest.current.authoring,
    };
  });

  return (
    <>
      <p className="muted">
        {say(
          'Each send has its own time and content. Combine fixed dates with offsets before or after a shared reference date.',
        )}
      </p>
      {steps.some(({ timing }) => timing === 'relative') && (
        <Field label={say('Shared reference date')}>
          <TextInput
            type="datetime-local"
            required
            value={value.reference_at ?? ''}
            onChange={(reference_at) => onChange({ ...value, reference_at })}
          />
        </Field>
      )}
      {steps.map((step, at) => (
        <Send
          key={keys.current.all[at]}
          {...{ step, at, edits, templates }}
          channel={value.channel}
          senderIds={authoring.senderIds.join()}
        />
      ))}
      <button type="button" disabled={steps.length >= MOST_SENDS} onClick={edits.add}>
        {say('Add send')}
      </button>
      <p className="ns-faint">
        {say(
          'Each send appears in Scheduled sends and can be edited, paused or canceled independently. Moving one saved send does not move the others.',
        )}
      </p>
    </>
  );
}

/** What a send's own message begins with: the content of the campaign's message. */
function startingContent({ channel, ...main }: CampaignForm): MessageForm {
  if (channel === 'sms') return { body_text: main.body_text };
  if (channel === 'email') return { subject: main.subject, body_html: main.body_html, body_text: '' };
  return {
    template_name: main.template_name || '',
    template_language: main.template_language || 'he',
    template_params: [],
    header_media_url: '',
  };
}

interface SendProps {
  step: CampaignStep;
  at: number;
  channel: string;
  templates: MessageTemplate[];
  /** Not read by the component: it only makes this memoized part redraw when other WhatsApp numbers are chosen. */
  senderIds: string;
  edits: {
    patch(at: number, changes: Partial<CampaignStep>): void;
    remove(at: number): void;
    startContent(): MessageForm;
    authoring(): MessageAuthoringOptions;
  };
}

/** Memoized, so that typing in one send doesn't redraw the other 23. */
const Send = memo(function Send({ step, at, channel, templates, edits }: SendProps) {
  const { say } = useI18n();
  const { timing, name = '', send_at = '', offset_minutes: offset = 60, offset_unit: unit = 1 } = step;
  const { content = {} } = step;
  // a state of its own, because an interval of 0 has no sign that tells "before" from "after"
  const [isBefore, setBefore] = useState(offset < 0);
  const hasOwn = !!Object.keys(content).length;
  const around = useCopyOf()('send', String(at + 1));
  const set = (changes: Partial<CampaignStep>) => edits.patch(at, changes);
  const signed = (size: number, before = isBefore) => (before && size ? -size : size);

  return (
    <fieldset className="msg-group">
      <legend>{say('Send {0}', [at + 1])}</legend>
      <Field label={say('Send name (optional)')}>
        <TextInput value={name} onChange={(text) => set({ name: text })} />
      </Field>
      <CompactSelect
        label={say('How to set the time?')}
        value={timing}
        options={[
          { value: 'absolute', label: say('Date and time') },
          { value: 'relative', label: say('Before / after a reference date') },
        ]}
        onChange={(next) => set({ timing: next as CampaignStep['timing'] })}
      />
      {timing === 'absolute' ? (
        <Field label={say('Send date and time')}>
          <TextInput
            type="datetime-local"
            required
            value={send_at}
            onChange={(text) => set({ send_at: text })}
          />
        </Field>
      ) : (
        <div className="web-grid">
          <Field label={say('Interval')}>
            <ParsedInput
              inputMode="decimal"
              dir="ltr"
              className="web-ltr"
              value={Math.abs(offset) / unit}
              parse={(text) => {
                const size = readNumber(text);
                return size !== undefined && size >= 0 ? size : undefined;
              }}
              format={numberText}
              onChange={(size) => set({ offset_minutes: signed(size * unit) })}
            />
          </Field>
          <Field label={say('Unit')}>
            <select
              value={unit}
              onChange={({ target }) => {
                const next = Number(target.value);
                set({ offset_unit: next, offset_minutes: (offset / unit) * next });
              }}
            >
              <option value={1}>{say('Minutes')}</option>
              <option value={60}>{say('Hours')}</option>
              <option value={1440}>{say('Days')}</option>
            </select>
          </Field>
          <Field label={say('Relative to date')}>
            <select
              value={isBefore ? 'before' : 'after'}
              onChange={({ target }) => {
                const before = target.value === 'before';
                setBefore(before);
                set({ offset_minutes: signed(Math.abs(offset) || unit, before) });
              }}
            >
              <option value="before">{say('Before')}</option>
              <option value="after">{say('After')}</option>
            </select>
          </Field>
        </div>
      )}
      <CompactSelect
        label={say('Message content')}
        value={hasOwn ? 'own' : 'main'}
        options={[
          { value: 'main', label: say('Use the main message above') },
          { value: 'own', label: say('A different message for this send') },
        ]}
        onChange={(next) => set({ content: next === 'own' ? edits.startContent() : {} })}
      />
      {hasOwn &&
        (channel === 'sms' ? (
          <Field label={say('Message for this send')}>
            <textarea
              dir="auto"
              rows={4}
              maxLength={LONGEST_SMS}
              value={content.body_text ?? ''}
              onChange={({ target }) => set({ content: { ...content, body_text: target.value } })}
            />
          </Field>
        ) : (
          <RecordAround value={around}>
            <MessageContentEditor<MessageForm>
              value={{ ...content, channel }}
              onChange={({ channel: _, ...next }) => set({ content: next })}
              hasSender={false}
              templates={templates}
              messageAuthoring={edits.authoring()}
            />
          </RecordAround>
        ))}
      <button
        type="button"
        className="ghost"
        aria-label={say('Remove send {0}', [at + 1])}
        onClick={() => edits.remove(at)}
      >
        {say('Remove send')}
      </button>
    </fieldset>
  );
});
