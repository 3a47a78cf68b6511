import {
  DetailRow,
  DetailSection,
  Dialog,
  Failure,
  Ltr,
  formatPlatformTime,
  ToneBadge,
} from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';
import { useWords } from '../words.ts';
import { messageStatus, type WhatsAppConversation, type WhatsAppMessage } from './conversation-records.ts';

interface Props {
  message: WhatsAppMessage;
  conversation: WhatsAppConversation;
  onClose(): void;
}

export function MessageDetailsDialog({ message, conversation, onClose }: Props) {
  const { say, lang } = useI18n();
  const tx = useWords();
  const { goToSection } = useAudience();
  const { label, tone } = messageStatus(message, tx);
  const time = (value: string, none = '—') => formatPlatformTime(value, lang, { seconds: true }) || none;
  const sources: Record<string, string> = {
    customer: say('Customer message'),
    manual: say('Manual reply'),
    workflow: say('Flow'),
    scheduled: say('Scheduled send'),
    campaign: say('Campaign'),
  };
  const { isOwn, source } = message;
  return (
    <Dialog title={say('Message details')} onClose={onClose}>
      <ToneBadge tone={tone}>{label}</ToneBadge>
      <DetailSection title={say('Time and delivery')}>
        <DetailRow label={say('Message time')} value={time(message.created_at)} />
        {isOwn && (
          <>
            <DetailRow
              label={tx('conversations.deliveredAt')}
              value={time(message.delivered_at, say('No delivery receipt received'))}
            />
            <DetailRow
              label={tx('conversations.readAt')}
              value={time(message.read_at, say('No read receipt received'))}
            />
          </>
        )}
      </DetailSection>
      <Failure dir="auto">{message.delivery_error_message}</Failure>
      <DetailSection title={say('Message origin')}>
        <DetailRow label={say('Source')} value={sources[source] ?? say('Not recorded')} />
        {message.workflow_id && (
          <DetailRow label={say('Flow')} value={message.workflow_name || message.workflow_id} />
        )}
        {message.template_name && <DetailRow label={tx('option.template')} value={message.template_name} />}
        {message.campaign_name && source !== 'manual' && (
          <DetailRow label={tx('table.campaign')} value={message.campaign_name} />
        )}
        <DetailRow label={say('Contact')} value={conversation.name} />
        <DetailRow
          label={say('Recipient number')}
          value={<Ltr text={message.from_phone || conversation.phone || '-'} />}
        />
      </DetailSection>
      {message.campaign_id && (
        <button
          type="button"
          onClick={() => {
            onClose();
            goToSection('campaigns', { campaign: message.campaign_id });
          }}
        >
          {tx('conversations.openCampaign')}
        </button>
      )}
      {isOwn && source !== 'manual' && message.content_source === 'template_label_only' && (
        <p className="ns-faint">
          {say('The original message content was not saved. Only the template name is available.')}
        </p>
      )}
      <details className="aud-fields">
        <summary>{say('Technical details')}</summary>
        <dl>
          <DetailRow label={tx('conversations.messageId')} value={message.message_id || '—'} />
          <DetailRow label={tx('conversations.sender')} value={message.phone_number_id || '—'} />
        </dl>
      </details>
    </Dialog>
  );
}
