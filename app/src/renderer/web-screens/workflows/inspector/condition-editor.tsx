import { asList, asText } from '../../../screens/host/index.ts';
import { Field, ParsedInput, TextInput } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { useJourneyWords } from '../words.ts';
import type { JourneyCondition } from '../model/graph.ts';
import { Select } from './fields.tsx';

interface Props {
  value: JourneyCondition;
  onChange(condition: JourneyCondition): void;
  depth?: number;
  /** The outcomes of the step before the connection, if that kind of step has outcomes of its own. */
  events?: readonly string[];
  /** Titles of the reply buttons that a condition can name. */
  titles?: string[];
}

const DEEPEST = 7;
const EVENTS = ['sent', 'delivered', 'read', 'failed', 'click', 'open', 'timeout', 'unknown'];
const FIELDS = ['first_name', 'full_name', 'email', 'phone', 'status'];
const firstRule = (): JourneyCondition => ({ type: 'tag', operator: 'has', value: '' });

/** Edits the condition under which a contact goes on to the step at a connection's end. Groups hold more conditions. */
export function JourneyConditionEditor({ value, onChange, depth = 0, events, titles = [] }: Props) {
  const { say } = useI18n();
  const tx = useJourneyWords();
  const { type = 'default', operator = '', field = '' } = value;
  const set = (change: JourneyCondition) => onChange({ ...value, ...change });
  const isGroup = type === 'all' || type === 'any_of';
  const rules = asList(value.rules) as JourneyCondition[];
  const types: [string, string][] = [
    ['default', say('Otherwise')],
    ['exact', say('Exact reply')],
    ['contains', say('Reply contains')],
    ['contains_any', say('Contains any phrase')],
    ['regex', say('Regular expression')],
    ['button', say('Reply button')],
    ['field', say('Contact field')],
    ['tag', say('Tag')],
    ['event', say('Event')],
  ];
  if (depth < DEEPEST) types.push(['all', say('All conditions')], ['any_of', say('Any condition')]);

  const eventName = (event: string) =>
    event === 'unknown' && events ? say('Instagram did not say') : tx(`workflow.event.${event}`);
  const isCustom = !FIELDS.includes(field);
  const needsNoValue = type === 'field' && ['exists', 'not_exists'].includes(operator);

  return (
    <fieldset className="journey-condition">
      <legend>{say('Branch condition')}</legend>
      <Select
        label={say('Condition type')}
        value={type || 'default'}
        options={types}
        onChange={(next) =>
          onChange(
            next === 'all' || next === 'any_of' ? { type: next, rules: [firstRule()] } : { type: next },
          )
        }
      />
      {isGroup && (
        <>
          {rules.map((rule, at) => (
            <div key={at}>
              <JourneyConditionEditor
                value={rule}
                onChange={(next) => set({ rules: rules.with(at, next) })}
                depth={depth + 1}
                events={events}
                titles={titles}
              />
              <button
                type="button"
                className="ghost tiny-btn"
                onClick={() => set({ rules: rules.toSpliced(at, 1) })}
              >
                {say('Remove condition')}
              </button>
            </div>
          ))}
          <button type="button" onClick={() => set({ rules: [...rules, firstRule()] })}>
            {say('Add condition')}
          </button>
        </>
      )}
      {type === 'field' && (
        <>
          <Select
            label={say('Contact field')}
            value={isCustom ? 'custom' : field}
            options={[
              ['first_name', say('First name')],
              ['full_name', say('Full name')],
              ['email', say('Email')],
              ['phone', say('Phone')],
              ['status', say('Contact status')],
              ['custom', say('Custom field')],
            ]}
            onChange={(next) => set({ field: next === 'custom' ? 'fields.' : next })}
          />
          {isCustom && (
            <Field label={say('Custom field name')}>
              <TextInput
                value={field.replace(/^fields\./, '')}
                onChange={(name) => set({ field: `fields.${name}` })}
              />
            </Field>
          )}
        </>
      )}
      {type === 'tag' && (
        <Select
          label={say('Comparison')}
          value={operator || 'has'}
          options={[
            ['has', say('Has')],
            ['not_has', say('Does not have')],
          ]}
          onChange={(next) => set({ operator: next })}
        />
      )}
      {type === 'field' && (
        <Select
          label={say('Comparison')}
          value={operator || 'equals'}
          options={[
            ['equals', say('Equals')],
            ['not_equals', say('Does not equal')],
            ['contains', say('Contains')],
            ['exists', say('Exists')],
            ['not_exists', say('Missing')],
            ['gt', say('Greater than')],
            ['lt', say('Less than')],
          ]}
          onChange={(next) => set({ operator: next })}
        />
      )}
      {type === 'event' ? (
        <Select
          label={say('Event')}
          value={value.value ?? ''}
          options={[
            ['', say('Select event')],
            ...(events ?? EVENTS).map((one) => [one, eventName(one)] as const),
          ]}
          onChange={(next) => set({ value: next })}
        />
      ) : type === 'button' && titles.length ? (
        <Select
          label={say('The button')}
          value={value.value ?? ''}
          options={[['', say('Select a button')], ...titles.map((one) => [one, one] as const)]}
          onChange={(next) => set({ value: next })}
        />
      ) : type === 'contains_any' ? (
        <Field label={say('Condition value')}>
          <ParsedInput
            value={asList(value.values).map(asText)}
            format={(phrases) => phrases.join(', ')}
            parse={(text) =>
              text
                .split(',')
                .map((phrase) => phrase.trim())
                .filter(Boolean)
            }
            onChange={(values) => set({ values })}
          />
        </Field>
      ) : (
        !isGroup &&
        type !== 'default' &&
        !needsNoValue && (
          <Field label={say('Condition value')}>
            <TextInput
              value={value.value || value.text || value.button_id || ''}
              onChange={(next) => {
                const { text: _, button_id: __, ...kept } = value;
                onChange({ ...kept, value: next });
              }}
            />
          </Field>
        )
      )}
    </fieldset>
  );
}
