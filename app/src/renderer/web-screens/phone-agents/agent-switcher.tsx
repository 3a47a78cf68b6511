import { useState } from 'react';
import { Field, Icon, Options, TextInput, UserText, useWorkingCopy } from '../kit/index.ts';
import { useI18n, useScreen } from '../runtime/index.ts';
import type { ListedProfile } from './records.ts';
import type { BusinessRow } from './request.ts';

interface Props {
  busy: boolean;
  businesses: BusinessRow[];
  business: string;
  businessName: string;
  profiles: ListedProfile[];
  profile: ListedProfile | undefined;
  onBusiness(id: string): unknown;
  onProfile(profile: ListedProfile): unknown;
  /** Returns whether the business was created. */
  onNewBusiness(name: string): Promise<boolean>;
  onNewAgent(): void;
}

/** Shows and changes which agent of which business is open. */
export function AgentSwitcher(props: Props) {
  const { busy, businesses, business, businessName, profiles, profile } = props;
  const { say } = useI18n();
  const [isAdding, setAdding] = useState(false);
  const copy = useWorkingCopy(useScreen().copyOf('business'), () => ({ name: '' }));
  const { name } = copy.value;
  const isKnown = businesses.some(({ id }) => id === business);

  async function create() {
    if (name.trim() && (await copy.send(() => props.onNewBusiness(name.trim())))) close();
  }
  function close() {
    copy.discard();
    setAdding(false);
  }
  return (
    <details className="voice-switcher">
      <summary>
        <UserText text={businessName} /> / <UserText text={profile?.name || say('New agent')} />
      </summary>
      <div className="ns-row">
        <Field label={say('Business')}>
          <select
            value={business}
            disabled={busy}
            onChange={({ target }) => void props.onBusiness(target.value)}
          >
            {!isKnown && <option value={business}>{say('My business')}</option>}
            <Options of={businesses.map((one) => [one.id, one.name || say('My business')])} />
          </select>
        </Field>
        <button type="button" className="ghost" aria-expanded={isAdding} onClick={() => setAdding(!isAdding)}>
          <Icon name="plus" /> {say('New business')}
        </button>
        <Field label={say('Voice agent')}>
          <select
            value={profile?.id ?? ''}
            disabled={busy || !profiles.length}
            onChange={({ target }) => {
              const next = profiles.find(({ id }) => id === target.value);
              if (next) void props.onProfile(next);
            }}
          >
            {!profile && <option value="">{say('New agent')}</option>}
            <Options of={profiles.map((one) => [one.id, one.name])} />
          </select>
        </Field>
        <button type="button" className="ghost" disabled={busy} onClick={props.onNewAgent}>
          <Icon name="plus" /> {say('New agent')}
        </button>
      </div>
      {isAdding && (
        <form
          className="ns-row"
          onSubmit={(event) => {
            event.preventDefault();
            void create();
          }}
        >
          <Field label={say('Business name')}>
            <TextInput
              autoFocus
              value={name}
              placeholder={say('New business name')}
              onChange={(text) => copy.set({ name: text })}
            />
          </Field>
          <button type="submit" className="primary" disabled={busy || !name.trim()}>
            {say('Create')}
          </button>
          <button type="button" className="ghost" onClick={close}>
            {say('Close')}
          </button>
        </form>
      )}
    </details>
  );
}
