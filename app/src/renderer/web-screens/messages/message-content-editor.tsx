// The form around the editor passes its own record and `messageApi(request)`. With each change the editor reports a
// whole new record. `tests/support/messages-screen.tsx` is the smallest example.
import { Segments } from '../kit/index.ts';
import { useI18n } from '../runtime/index.ts';
import { ApprovedTemplatePicker } from './approved-template-picker.tsx';
import { EmailDeliveryOptions } from './email-delivery-options.tsx';
import { EmailContentEditor } from './email-editor.tsx';
import { EmailSenderPicker } from './email-sender-picker.tsx';
import type { MessageForm, MessageProps } from './message-form.ts';
import { NewWhatsAppMessage, type MessageAuthoringOptions } from './new-whatsapp-message.tsx';
import { SelectionSection } from './selection-section.tsx';
import { SmsContentEditor } from './sms-editor.tsx';
import type { MessageTemplate } from './templates.ts';
import { blankWhatsAppDraft } from './whatsapp-draft.ts';

interface Props<Form extends MessageForm> extends MessageProps<Form> {
  templates: MessageTemplate[];
  /** If missing, the owner can only choose among `templates` on WhatsApp, and the editor sends no requests. */
  messageAuthoring?: MessageAuthoringOptions;
  showPreview?: boolean;
  inline?: boolean;
  /** False for a step of a campaign's sequence, because its email comes from the campaign's sender. */
  hasSender?: boolean;
  /** Called when the app, not the owner, has filled in a default email sender. By default the same as `onChange`. */
  onDefaultSender?(form: Form): void;
}

/** Edits the message of a campaign, or of one send, for its channel. */
export function MessageContentEditor<Form extends MessageForm>(props: Props<Form>) {
  const { value, onChange, templates, messageAuthoring, inline, onDefaultSender = onChange } = props;
  const { showPreview = messageAuthoring?.showPreview ?? true, hasSender = true } = props;
  const api = messageAuthoring?.api;
  if (value.channel === 'sms') return <SmsContentEditor value={value} onChange={onChange} api={api} />;
  if (value.channel === 'email')
    return (
      <>
        {api && hasSender && (
          <EmailSenderPicker
            api={api}
            value={value.app_id ?? ''}
            onChange={(app_id, { isDefault }) =>
              (isDefault ? onDefaultSender : onChange)({ ...value, app_id })
            }
          />
        )}
        <EmailContentEditor value={value} onChange={onChange} api={api} />
        <EmailDeliveryOptions value={value} onChange={onChange} api={api} />
      </>
    );
  const isNew = !!messageAuthoring && value.message_source === 'new';
  return (
    <>
      {messageAuthoring && <SourceChoice value={value} onChange={onChange} />}
      {isNew ? (
        <NewWhatsAppMessage
          showPreview={showPreview}
          {...messageAuthoring}
          value={value}
          onChange={onChange}
          inline={inline}
        />
      ) : (
        <ApprovedTemplatePicker
          value={value}
          onChange={onChange}
          templates={templates}
          showPreview={showPreview}
        />
      )}
    </>
  );
}

/** Switching between a new and an existing message keeps what was chosen or written for both. */
function SourceChoice<Form extends MessageForm>({ value, onChange }: MessageProps<Form>) {
  const { say } = useI18n();
  const isNew = value.message_source === 'new';
  return (
    <SelectionSection
      label={say('Message source')}
      summary={isNew ? say('New message') : say('Message from library')}
    >
      {(close) => (
        <Segments
          label={say('Message source')}
          names={{ existing: say('Choose an existing message'), new: say('Write a new message') }}
          value={isNew ? 'new' : 'existing'}
          onChange={(message_source) => {
            const new_message = value.new_message ?? blankWhatsAppDraft(value.template_language);
            onChange({ ...value, message_source, ...(message_source === 'new' && { new_message }) });
            close();
          }}
        />
      )}
    </SelectionSection>
  );
}
