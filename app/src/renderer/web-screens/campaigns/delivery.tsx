import { joined } from '../../words/figures.ts';
import { Segments } from '../kit/index.ts';
import { selectedSenderIds } from '../messages/message-form.ts';
import { SelectionSection } from '../messages/selection-section.tsx';
import type { WhatsAppAccounts, WhatsAppNumber } from '../messages/whatsapp-accounts.ts';
import { WhatsAppSenderPicker } from '../messages/whatsapp-sender-picker.tsx';
import { useI18n } from '../runtime/index.ts';
import { isWhatsApp, type CampaignForm } from './campaign-form.ts';

interface Props {
  value: CampaignForm;
  onChange(form: CampaignForm): void;
  isEditing: boolean;
  senders: WhatsAppNumber[];
  accounts: WhatsAppAccounts;
  onSendersChange(senders: WhatsAppNumber[]): void;
}

/** Chooses the channel, and for WhatsApp the phone numbers that send the messages. */
export function DeliveryFields({ value, onChange, isEditing, senders, accounts, onSendersChange }: Props) {
  const { say } = useI18n();
  const chosen = selectedSenderIds(value);
  const names: Record<string, string> = {
    whatsapp_template: say('WhatsApp'),
    email: say('Email'),
    sms: say('SMS'),
  };
  return (
    <>
      {!isEditing ? (
        <SelectionSection label={say('Delivery channel')} summary={names[value.channel] ?? ''}>
          {(close) => (
            <div role="group" aria-label={say('How would you like to send?')} className="cmp-choices">
              <p>{say('How would you like to send?')}</p>
              <Segments
                names={names}
                value={value.channel}
                onChange={(channel) => {
                  onChange({ ...value, channel });
                  close();
                }}
              />
            </div>
          )}
        </SelectionSection>
      ) : (
        !isWhatsApp(value) && <p className="muted">{names[value.channel]}</p>
      )}
      {isWhatsApp(value) && (
        <SelectionSection
          label={say('Sending numbers')}
          summary={joined(...senders.filter(({ id }) => chosen.includes(id)).map(({ phone }) => phone))}
        >
          <WhatsAppSenderPicker
            value={value}
            onChange={onChange}
            senders={senders}
            accounts={accounts}
            onSendersChange={onSendersChange}
          />
        </SelectionSection>
      )}
    </>
  );
}
