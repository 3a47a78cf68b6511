import { withOrWithout } from '../../../shared/with-or-without.ts';
import { asList, asText } from '../../../screens/host/index.ts';
import { Field, isApproved, TextInput, Tick } from '../../kit/index.ts';
import { EmailContentEditor } from '../../messages/email-editor.tsx';
import EmailPreview from '../../messages/email-preview.tsx';
import { EmailSenderPicker } from '../../messages/email-sender-picker.tsx';
import type { MessageForm } from '../../messages/message-form.ts';
import { SmsContentEditor } from '../../messages/sms-editor.tsx';
import { SmsPreview } from '../../messages/sms-preview.tsx';
import { useI18n } from '../../runtime/index.ts';
import { useJourneyWords } from '../words.ts';
import { normalizeNodeType, type Data, type JourneyNode } from '../model/graph.ts';
import type { JourneyApi } from '../requests.ts';
import { NumberField, Select } from './fields.tsx';

interface Props {
  api: JourneyApi;
  node: JourneyNode;
  /** `isDefault`: the app has filled in a default, which isn't an edit of the owner's. */
  onChange(patch: Data, how?: { isDefault: boolean }): void;
  workflows: { id: string; name: string; status: string }[];
}

const EVENTS = ['sent', 'delivered', 'read', 'failed', 'click', 'open'];

/** The settings of steps that send, wait, branch, or save something on the contact. */
export function JourneyActionFields({ api, node, onChange, workflows }: Props) {
  const { say } = useI18n();
  const tx = useJourneyWords();
  const { data } = node;
  const type = normalizeNodeType(node.type);
  const text = (key: string) => asText(data[key]);
  switch (type) {
    case 'tag':
      return (
        <Select
          label={say('Action')}
          value={text('operation') || 'add'}
          options={[
            ['add', say('Add tag')],
            ['remove', say('Remove tag')],
          ]}
          onChange={(operation) => onChange({ operation })}
        />
      );
    case 'set_field':
      return (
        <>
          <Field label={say('Custom field name')}>
            <TextInput value={text('field')} onChange={(field) => onChange({ field })} />
          </Field>
          <Tick
            label={say('Save customer reply into field')}
            checked={data.from_reply === true}
            onChange={(from_reply) => onChange({ from_reply })}
          />
          {data.from_reply !== true && (
            <Field label={say('Value')}>
              <TextInput value={text('value')} onChange={(value) => onChange({ value })} />
            </Field>
          )}
        </>
      );
    case 'subflow':
      return (
        <Select
          label={say('Run this flow, then return here')}
          value={text('workflow_id')}
          options={[
            ['', say('Select a flow')],
            ...workflows.filter(isApproved).map(({ id, name }) => [id, name] as const),
          ]}
          onChange={(workflow_id) => onChange({ workflow_id })}
        />
      );
    case 'sms': {
      const value = data as MessageForm;
      return (
        <>
          <SmsContentEditor value={value} onChange={(next) => onChange(next as Data)} api={api.writing} />
          <SmsPreview value={value} />
        </>
      );
    }
    case 'email': {
      const value = { ...data, body_html: text('body_html') || text('body') } as MessageForm;
      return (
        <>
          <EmailSenderPicker
            api={api.writing}
            value={text('app_id')}
            onChange={(app_id, how) => onChange({ app_id }, how)}
          />
          <EmailContentEditor
            value={value}
            onChange={(next) => onChange({ ...next, body: '' })}
            api={api.writing}
          />
          <EmailPreview value={value} api={api.writing} />
        </>
      );
    }
    case 'split':
      return (
        <p className="ns-faint">
          {say(
            'Connect at least two branches and set their weights, such as 50/50. Each run keeps its assigned branch.',
          )}
        </p>
      );
    case 'wait_reply':
    case 'wait_event': {
      const events = asList(data.events).map(asText);
      return (
        <>
          {type === 'wait_event' && (
            <fieldset className="journey-checks">
              <legend>{say('Events that continue the flow')}</legend>
              {EVENTS.map((event) => (
                <Tick
                  key={event}
                  label={tx(`workflow.event.${event}`)}
                  checked={events.includes(event)}
                  onChange={(isOn) => onChange({ events: withOrWithout(events, event, isOn) })}
                />
              ))}
            </fieldset>
          )}
          <NumberField
            label={say('Maximum wait in minutes (0 = no limit)')}
            value={data.timeout_minutes ?? 0}
            least={0}
            onChange={(timeout_minutes) => onChange({ timeout_minutes })}
          />
          <p className="ns-faint">
            {say(
              'Connect a timeout branch to continue when time runs out. Otherwise the run stops at timeout.',
            )}
          </p>
        </>
      );
    }
    default:
      return null;
  }
}
