import { asRecord, asText } from '../../screens/host/index.ts';
import { chosenTemplate } from '../messages/templates.ts';
import EmailPreview from '../messages/email-preview.tsx';
import type { MessageForm } from '../messages/message-form.ts';
import type { MessageApi } from '../messages/requests.ts';
import { SmsPreview } from '../messages/sms-preview.tsx';
import type { MessageTemplate } from '../messages/templates.ts';
import { draftComponents, readWhatsAppDraft } from '../messages/whatsapp-draft.ts';
import { WhatsAppPreview } from '../messages/whatsapp-preview.tsx';
import { useI18n } from '../runtime/index.ts';
import { Failure } from '../kit/index.ts';

interface Props {
  /** The form of a campaign. For one send of a sequence, that send's own message replaces the campaign's. */
  value: MessageForm;
  templates: MessageTemplate[];
  senderName?: string;
  api: MessageApi;
}

/** The message as its recipients will see it. */
export function CampaignMessagePreview({ value, templates, senderName, api }: Props) {
  const { say } = useI18n();
  if (value.channel === 'sms') return <SmsPreview value={value} />;
  if (value.channel === 'email') return <EmailPreview value={value} api={api} />;
  if (value.message_source !== 'new')
    return (
      <WhatsAppPreview
        compact
        template={chosenTemplate(templates, value)}
        params={value.template_params}
        mediaUrl={value.header_media_url}
        senderName={senderName}
      />
    );
  const draft = readWhatsAppDraft(value.new_message, value.template_language);
  if (!draft)
    return (
      <Failure>
        {say(
          'This draft message cannot be previewed. Ask the agent to prepare it again; the original content has not been deleted.',
        )}
      </Failure>
    );
  return (
    <>
      <WhatsAppPreview
        compact
        template={draftComponents(draft)}
        mediaUrl={asText(asRecord(value.new_message).header_url)}
        senderName={senderName}
      />
      <p className="ns-faint">{say('New message · WhatsApp approval required before sending')}</p>
    </>
  );
}
