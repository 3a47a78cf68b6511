import { asText } from '../../../screens/host/index.ts';
import { EmailSenderPicker } from '../../messages/email-sender-picker.tsx';
import { WhatsAppSenderPicker } from '../../messages/whatsapp-sender-picker.tsx';
import type { WhatsAppNumber } from '../../messages/whatsapp-accounts.ts';
import { useI18n } from '../../runtime/index.ts';
import { useJourneyWords } from '../words.ts';
import { NumberField, Select } from '../inspector/fields.tsx';
import type { JourneyLaunchForm } from '../launching.ts';
import { hasSocialNodes } from '../model/graph.ts';
import type { JourneyApi, JourneyWorkflow } from '../requests.ts';

interface Props {
  api: JourneyApi;
  lists: { id: string; name: string }[];
  senders: WhatsAppNumber[];
  launchForm: JourneyLaunchForm;
  setLaunchForm(form: JourneyLaunchForm): void;
  /** Called when the app, not the owner, has filled in a default email sender. */
  onDefaultSender(appId: string): void;
  launchWorkflow(): void;
  selectedWorkflow: JourneyWorkflow;
  /** Whether the owner has unsaved edits. They must be approved, which saves them, before the journey is launched. */
  isEdited: boolean;
  /** Whether the texts of the chosen number's messages have come. A launch before that would count them as changed. */
  areTextsShown: boolean;
  disabled: boolean;
}

export function JourneyLaunchPanel(props: Props) {
  const {
    api,
    lists,
    senders,
    launchForm: form,
    setLaunchForm,
    launchWorkflow,
    selectedWorkflow: journey,
  } = props;
  const { isEdited, areTextsShown, disabled } = props;
  const { say } = useI18n();
  const tx = useJourneyWords();
  const { entry_channel: channel, graph, entry_message_id, entry_app_id } = journey;
  const entry = graph.nodes.find(({ id }) => id === entry_message_id);
  const isWhatsApp = channel !== 'sms' && channel !== 'email';
  const isDraft = journey.status === 'draft';
  const isBatch = form.transport_mode === 'graph_batch';

  if (hasSocialNodes(graph))
    return (
      <p>
        {say('This workflow starts when somebody writes to you on Instagram or Facebook.')}{' '}
        <a href="/content?view=inbox&tab=auto">{say('Choose when it starts')}</a>
      </p>
    );
  return (
    <>
      <Select
        label={tx('field.list')}
        value={form.list_id}
        disabled={disabled}
        options={[['', tx('option.selectList')], ...lists.map(({ id, name }) => [id, name] as const)]}
        onChange={(list_id) => setLaunchForm({ ...form, list_id })}
      />
      {channel === 'sms' && (
        <p className="ns-faint">
          {say('Uses the SMS sender saved in the Flow. Only contacts with SMS permission are eligible.')}
        </p>
      )}
      {channel === 'email' && (
        <EmailSenderPicker
          api={api.writing}
          value={form.app_id || entry_app_id || asText(entry?.data.app_id)}
          onChange={(app_id, { isDefault }) =>
            isDefault ? props.onDefaultSender(app_id) : setLaunchForm({ ...form, app_id })
          }
        />
      )}
      {isWhatsApp && (
        <>
          <WhatsAppSenderPicker
            value={form}
            onChange={setLaunchForm}
            senders={senders}
            accounts={api.writing.accounts}
            disabled={disabled}
          />
          <Select
            label={tx('field.transport')}
            value={form.transport_mode}
            disabled={disabled}
            options={[
              ['single', tx('option.singleSend')],
              ['graph_batch', tx('option.metaBatch')],
            ]}
            onChange={(mode) =>
              setLaunchForm({
                ...form,
                transport_mode: mode as JourneyLaunchForm['transport_mode'],
                batch_size: mode === 'graph_batch' ? 25 : 1,
              })
            }
          />
          {isBatch && (
            <NumberField
              label={tx('field.batchSize')}
              value={form.batch_size ?? 1}
              least={1}
              empty={1}
              disabled={disabled}
              onChange={(size) => setLaunchForm({ ...form, batch_size: Math.round(size) })}
            />
          )}
        </>
      )}
      <button
        type="button"
        className="primary"
        disabled={disabled || isDraft || isEdited || !areTextsShown}
        onClick={launchWorkflow}
      >
        {tx('workflow.launch')}
      </button>
      {isDraft ? (
        <p className="journey-warning">{tx('workflow.mustApprove')}</p>
      ) : (
        isEdited && (
          <p className="journey-warning">
            {say('You changed this workflow. Approve the changes before you launch it.')}
          </p>
        )
      )}
    </>
  );
}
