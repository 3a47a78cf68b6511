import './messages.css';
import { useI18n } from '../runtime/index.ts';
import type { MessageForm } from './message-form.ts';

export function SmsPreview({ value }: { value: Pick<MessageForm, 'body_text' | 'sms_options'> }) {
  const { say } = useI18n();
  return (
    <section className="msg-preview" aria-label={say('SMS preview')}>
      <div className="msg-phone">
        <div className="msg-phone-bar">
          <strong dir="ltr">{value.sms_options?.from_number || 'SMS'}</strong>
        </div>
        <div className="msg-chat">
          <div className="msg-bubble" dir="auto">
            {value.body_text || say('Your message appears here')}
            {'\n'}
            {say('Unsubscribe: [personal link]')}
          </div>
        </div>
      </div>
      <p className="ns-faint">
        {say(
          'Preview · variables and personal links are resolved for each recipient. SMS has no open receipts.',
        )}
      </p>
    </section>
  );
}
