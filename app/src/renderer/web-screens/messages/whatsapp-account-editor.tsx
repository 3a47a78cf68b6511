import { route } from '../../../shared/platform-path.ts';
import { useEffect, useState } from 'react';
import { saveOver } from '../../controls/save-over.ts';
import type { WorkingCopy } from '../../controls/working-copy.ts';
import {
  Failure,
  Field,
  LockedFields,
  Icon,
  EarlierChangesNote,
  Ltr,
  UserText,
  TextInput,
  useOneAction,
  useWorkingCopy,
  valueInText,
} from '../kit/index.ts';
import { useI18n, useScreen } from '../runtime/index.ts';
import { whatsappAccountName, type WhatsAppAccounts, type WhatsAppNumber } from './whatsapp-accounts.ts';

interface Props {
  accounts: WhatsAppAccounts;
  /** The account's first phone number. Its record also has the account's names. */
  number: WhatsAppNumber;
  onChange(numbers: WhatsAppNumber[]): void;
  disabled?: boolean;
}

/** What an account is called on WhatsApp, and the owner's own name for it, which can be changed. */
export function WhatsAppAccountEditor({ accounts, number, onChange, disabled }: Props) {
  const speech = useI18n();
  const { say } = speech;
  const { account, verified_name, account_alias, account_description } = number;
  const [isEditing, setEditing] = useState(false);
  const { busy, error, run } = useOneAction((_failure, name) =>
    name === 'save'
      ? say('Couldn’t save the name. Try again.')
      : say('Couldn’t get the name from WhatsApp. Try again.'),
  );
  const isHeld = disabled || busy;

  const take = (numbers: WhatsAppNumber[] | undefined) => numbers && onChange(numbers);
  const save: FormProps['save'] = (copy) =>
    run(async () => {
      const names = { alias: say('Name'), description: say('Description') };
      const outcome = await saveOver<AccountNames, WhatsAppNumber[] | undefined>(copy, {
        read: async () =>
          namesOf((await accounts.numbers()).find((one) => one.account === account) ?? number),
        write: (next) => accounts.saveProfile(account, next),
        nameOf: (field) => names[field as keyof AccountNames],
      });
      if (!outcome) return;
      take(outcome.saved);
      copy.end();
      setEditing(false);
    }, 'save');
  const fetchNames = () => run(async () => take(await accounts.fetchNames(account)), 'fetch');

  return (
    <div className="msg-account">
      <div className="ns-row">
        <div className="ns-grow">
          <h3>
            <UserText text={whatsappAccountName(number, speech)} namesRow />
          </h3>
          {account_description && (
            <p className="muted" dir="auto">
              {account_description}
            </p>
          )}
          {verified_name && account_alias && (
            <p className="ns-faint">{valueInText(say('Name on WhatsApp: {value}'), verified_name)}</p>
          )}
          <p className="ns-faint">{valueInText(say('Account ID: {value}'), <Ltr text={account} />)}</p>
        </div>
        <div className="ns-row">
          {!verified_name && (
            <button type="button" className="ghost" disabled={isHeld} onClick={fetchNames}>
              <Icon name="refresh" size={14} />
              {say('Get name from WhatsApp')}
            </button>
          )}
          <button
            type="button"
            aria-label={say('Edit name and description of this account')}
            aria-expanded={isEditing}
            disabled={isHeld}
            onClick={() => setEditing(!isEditing)}
          >
            {say('Edit name')}
          </button>
        </div>
      </div>
      <Failure>{error}</Failure>
      {isEditing && <NamesForm {...{ number, busy, save }} onClose={() => setEditing(false)} />}
    </div>
  );
}

interface AccountNames {
  alias: string;
  description: string;
}

const namesOf = ({ account_alias, account_description }: WhatsAppNumber): AccountNames => ({
  ...{ alias: account_alias, description: account_description },
});

type CopyOfNames = Pick<
  WorkingCopy<AccountNames>,
  'mergeRecord' | 'change' | 'clashes' | 'keepMine' | 'send' | 'saved' | 'end'
>;

interface FormProps {
  number: WhatsAppNumber;
  busy: boolean;
  save(copy: CopyOfNames): Promise<boolean>;
  onClose(): void;
}

function NamesForm({ number, busy, save, onClose }: FormProps) {
  const { say } = useI18n();
  const { account, verified_name } = number;
  const copy = useWorkingCopy(
    useScreen().copyOf('whatsapp account', account, route`/api/waba-onboarding/accounts#${account}`),
    () => namesOf(number),
  );
  const { value, set, mergeRecord } = copy;
  useEffect(() => void mergeRecord(namesOf(number)), [number, mergeRecord]);
  return (
    <form
      className="ns-card ns-stack"
      onSubmit={(event) => {
        event.preventDefault();
        void save(copy);
      }}
    >
      <EarlierChangesNote copy={copy} />
      <LockedFields while={busy}>
        <Field label={say('Name')}>
          <TextInput
            autoFocus
            maxLength={120}
            placeholder={verified_name || say('For example: Main store')}
            value={value.alias}
            onChange={(alias) => set({ alias })}
          />
        </Field>
        <Field label={say('Description')}>
          <TextInput
            maxLength={500}
            value={value.description}
            onChange={(description) => set({ description })}
          />
        </Field>
      </LockedFields>
      <p className="ns-faint">
        {say('Only you and your agents see this. Your name on WhatsApp stays the same.')}
      </p>
      <div className="ns-row ns-end">
        <button
          type="button"
          disabled={busy}
          onClick={() => {
            copy.end();
            onClose();
          }}
        >
          {say('Cancel')}
        </button>
        <button type="submit" className="primary" disabled={busy}>
          {say('Save')}
        </button>
      </div>
    </form>
  );
}
