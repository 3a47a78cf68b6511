import './messages.css';
import { useState } from 'react';
import { withOrWithout } from '../../shared/with-or-without.ts';
import { Ltr, UserText } from '../kit/index.ts';
import { useI18n } from '../runtime/index.ts';
import { selectedSenderIds, type MessageForm, type MessageProps } from './message-form.ts';
import { WhatsAppAccountEditor } from './whatsapp-account-editor.tsx';
import { groupNumbersByAccount, type WhatsAppAccounts, type WhatsAppNumber } from './whatsapp-accounts.ts';

interface Props<Form extends MessageForm> extends MessageProps<Form> {
  senders: WhatsAppNumber[];
  accounts: WhatsAppAccounts;
  /** Called after an account was renamed. */
  onSendersChange?(senders: WhatsAppNumber[]): void;
  disabled?: boolean;
}

/** Chooses the WhatsApp numbers that send a message. */
export function WhatsAppSenderPicker<Form extends MessageForm>(props: Props<Form>) {
  const { value, onChange, senders, accounts, onSendersChange, disabled = false } = props;
  const { say } = useI18n();
  const [known, setKnown] = useState({ given: senders, now: senders });
  if (known.given !== senders) setKnown({ given: senders, now: senders });
  const chosen = selectedSenderIds(value);

  function choose(id: string, isOn: boolean) {
    const ids = withOrWithout(chosen, id, isOn);
    onChange({
      ...value,
      sender_phone_number_ids: ids,
      sender_phone_number_id: ids[0] ?? '',
      sender_waba_id: '',
    });
  }

  return (
    <fieldset className="msg-fields">
      <legend>{say('Which numbers should send?')}</legend>
      <p className="ns-faint">
        {say(
          'Choose one or more numbers. Recipients are shared between them, one message per person. The same template must be approved on every selected account.',
        )}
      </p>
      {!known.now.length && (
        <p className="empty">{say('Connect WhatsApp Business to your account to get started.')}</p>
      )}
      {groupNumbersByAccount(known.now).map(([account, numbers]) => (
        <div key={account} className="msg-group">
          <WhatsAppAccountEditor
            accounts={accounts}
            number={numbers[0]!}
            disabled={disabled}
            onChange={(now) => {
              setKnown({ ...known, now });
              onSendersChange?.(now);
            }}
          />
          {numbers.map(({ id, phone, verified_name, canSend }) => {
            const isChosen = chosen.includes(id);
            return (
              <label key={id} className="msg-check">
                <input
                  type="checkbox"
                  checked={isChosen}
                  // a chosen phone number that can't send any more can still be unchecked
                  disabled={disabled || (!canSend && !isChosen)}
                  onChange={({ target }) => choose(id, target.checked)}
                />
                <Ltr text={phone} />
                {verified_name && <UserText text={verified_name} />}
                <span className="ns-faint">{canSend ? say('Ready to send') : say('Reconnect required')}</span>
              </label>
            );
          })}
        </div>
      ))}
    </fieldset>
  );
}
