import { Field, TextInput } from '../kit/index.ts';
import { MessageContentEditor } from '../messages/message-content-editor.tsx';
import type { MessageAuthoringOptions } from '../messages/new-whatsapp-message.tsx';
import type { MessageTemplate } from '../messages/templates.ts';
import type { WhatsAppNumber } from '../messages/whatsapp-accounts.ts';
import { useI18n } from '../runtime/index.ts';
import { isWhatsApp, type CampaignForm } from './campaign-form.ts';
import type { CampaignApi } from './requests.ts';
import { CampaignTestSend } from './test-send.tsx';

interface Props {
  api: CampaignApi;
  value: CampaignForm;
  onChange(form: CampaignForm): void;
  /** Called when the app, not the owner, has filled in a default email sender. */
  onDefaultSender(form: CampaignForm): void;
  authoring: MessageAuthoringOptions;
  senders: WhatsAppNumber[];
  templates: MessageTemplate[];
  loading: { isLoading: boolean; error: string; refresh(): Promise<void> };
  /** Whether the message is being edited in the preview, so that its fields aren't shown here. */
  isEditedInPreview: boolean;
  disabled: boolean;
}

export function MessageFields(props: Props) {
  const { api, value, onChange, onDefaultSender, authoring, senders, templates, loading } = props;
  const { isEditedInPreview, disabled } = props;
  const { say } = useI18n();
  return (
    <>
      <Field label={say('Campaign name · only you see it')}>
        <TextInput value={value.name} onChange={(name) => onChange({ ...value, name })} />
      </Field>
      {isWhatsApp(value) && (
        <div className="ns-row">
          <button type="button" disabled={loading.isLoading} onClick={loading.refresh}>
            {say('Refresh approved messages')}
          </button>
          {loading.isLoading && <span role="status">{say('Loading messages…')}</span>}
          {loading.error && (
            <span className="failure" role="alert">
              {loading.error}
            </span>
          )}
        </div>
      )}
      {!value.channel ? (
        <p className="muted">{say('Choose WhatsApp, email or SMS in Delivery to write your message.')}</p>
      ) : isEditedInPreview ? (
        <p className="muted">{say('Edit the message in the preview. Changes use the same draft.')}</p>
      ) : (
        <MessageContentEditor
          value={value}
          onChange={onChange}
          onDefaultSender={onDefaultSender}
          templates={templates}
          messageAuthoring={authoring}
          showPreview={false}
        />
      )}
      {isWhatsApp(value) && <CampaignTestSend {...{ api, value, senders, templates, disabled }} />}
    </>
  );
}
