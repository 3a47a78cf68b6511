import './messages.css';
import { messageOf } from '../../../shared/error-mark.ts';
import {
  deferredFeature,
  Failure,
  Field,
  Options,
  ParsedInput,
  readNumber,
  RecordAround,
  useCopyOf,
} from '../kit/index.ts';
import { useI18n, useRead } from '../runtime/index.ts';
import { EmailContentEditor } from './email-editor.tsx';
import type { EmailExperiment, EmailOptions, MessageForm, MessageProps } from './message-form.ts';
import type { MessageApi } from './requests.ts';

const EmailPreview = deferredFeature(() => import('./email-preview.tsx'));

interface Props<Form extends MessageForm> extends MessageProps<Form> {
  api?: MessageApi;
}

/** An emptied field counts as 0. */
const parseNumber = (text: string) => (text.trim() ? readNumber(text) : 0);

/** An email's topic, and an A/B test with a second version. */
export function EmailDeliveryOptions<Form extends MessageForm>({ value, onChange, api }: Props<Form>) {
  const { say, lang } = useI18n();
  const read = useRead('email topics', async () => api?.emailTopics() ?? []);
  const { subject = '', body_html = '', body_text = '', email_options: options = {} } = value;
  const { experiment, topic_id = '' } = options;
  const setOptions = (next: EmailOptions) => onChange({ ...value, email_options: next });

  function tryTwo(isOn: boolean) {
    const { experiment: _, ...others } = options;
    if (!isOn) return setOptions(others);
    const email_options = { language: options.language || lang, preheader: options.preheader ?? '' };
    return setOptions({
      ...others,
      experiment: {
        sample_percent: 20,
        wait_hours: 4,
        metric: 'click',
        variant_b: { subject, body_html, body_text, email_options },
      },
    });
  }

  return (
    <div className="msg-editor">
      <Failure>{read.error !== undefined && messageOf(read.error)}</Failure>
      {!!read.data?.length && (
        <Field label={say('Subscription topic')}>
          <select
            value={topic_id}
            onChange={({ target }) => setOptions({ ...options, topic_id: target.value })}
          >
            <option value="">{say('General')}</option>
            <Options of={read.data.map(({ id, name }) => [id, name])} />
          </select>
        </Field>
      )}
      <label className="msg-check">
        <input type="checkbox" checked={!!experiment} onChange={({ target }) => tryTwo(target.checked)} />
        <span className="ns-grow">{say('Test two versions and automatically select a winner')}</span>
      </label>
      {experiment && (
        <Experiment
          experiment={experiment}
          api={api}
          onChange={(changes) => setOptions({ ...options, experiment: { ...experiment, ...changes } })}
        />
      )}
    </div>
  );
}

interface ExperimentProps {
  experiment: EmailExperiment;
  onChange(changes: Partial<EmailExperiment>): void;
  api?: MessageApi;
}

function Experiment({ experiment, onChange, api }: ExperimentProps) {
  const { say } = useI18n();
  const around = useCopyOf()('version', 'b');
  const { sample_percent, wait_hours, metric, variant_b } = experiment;
  return (
    <section className="msg-group" aria-label={say('A/B test')}>
      <h3>{say('A/B test')}</h3>
      <p className="ns-faint">
        {say(
          'The message above is version A. The test group is split evenly between A and B; after the observation window the rest receive the winner.',
        )}
      </p>
      <div className="web-grid">
        <Field label={say('Audience percentage for testing')}>
          <ParsedInput
            inputMode="numeric"
            placeholder="10–80"
            value={sample_percent}
            parse={parseNumber}
            format={String}
            onChange={(percent) => onChange({ sample_percent: percent })}
          />
        </Field>
        <Field label={say('Observation hours after the test group sends')}>
          <ParsedInput
            inputMode="numeric"
            placeholder="1–168"
            value={wait_hours}
            parse={parseNumber}
            format={String}
            onChange={(hours) => onChange({ wait_hours: hours })}
          />
        </Field>
        <Field label={say('Select winner by')}>
          <select
            value={metric}
            onChange={({ target }) => onChange({ metric: target.value as EmailExperiment['metric'] })}
          >
            <option value="click">{say('Click rate')}</option>
            <option value="open">{say('Open rate')}</option>
          </select>
        </Field>
      </div>
      <p className="ns-faint">
        {say(
          'Metrics are observed events and may include automated scans. A tie or no events keeps version A. At least 4 recipients are required.',
        )}
      </p>
      <h3>{say('Version B')}</h3>
      <RecordAround value={around}>
        <EmailContentEditor value={variant_b} onChange={(next) => onChange({ variant_b: next })} />
      </RecordAround>
      {api && <EmailPreview value={variant_b} api={api} />}
    </section>
  );
}
