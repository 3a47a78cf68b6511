import { useEffect, useState } from 'react';
import { saveOver } from '../../../controls/save-over.ts';
import { asList, asNumber, asRecord, asText } from '../../../screens/host/index.ts';
import {
  Field,
  EarlierChangesNote,
  Loaded,
  Outcome,
  ParsedInput,
  TextInput,
  Tick,
  useOneAction,
  useWorkingCopy,
} from '../../kit/index.ts';
import { EmailSenderPicker } from '../../messages/email-sender-picker.tsx';
import { useI18n, useRead, useScreen } from '../../runtime/index.ts';
import type { EmailPolicy } from '../audience-api.ts';
import { useAudience } from '../audience.ts';

const MOST_TOPICS = 30;
const HIGHEST_LIMIT = 1000;

/** Reads a typed limit. Empty gives 0, which means no limit; what the platform would refuse gives undefined. */
function readLimit(text: string): number | undefined {
  const limit = Number(text.trim());
  return Number.isInteger(limit) && limit >= 0 && limit <= HIGHEST_LIMIT ? limit : undefined;
}

/** Settings for marketing email: its sender, limits, topics, and confirmed subscriptions. */
export default function EmailPolicySettings() {
  const { say } = useI18n();
  const { api } = useAudience();
  const [sender, setSender] = useState('');
  const policy = useRead('email policy', api.emailPolicy);
  return (
    <div className="aud-panel">
      <section className="aud-builder">
        <h2>{say('Connection and sender details')}</h2>
        <EmailSenderPicker expanded api={api.writing} value={sender} onChange={setSender} />
      </section>
      <section className="aud-builder">
        <h2>{say('Email frequency and preferences')}</h2>
        <Loaded read={policy}>{(first) => <Policy first={first} />}</Loaded>
      </section>
      <Confirmation sender={sender} />
    </div>
  );
}

function Policy({ first }: { first: EmailPolicy }) {
  const { say } = useI18n();
  const { api } = useAudience();
  const copy = useWorkingCopy(useScreen().copyOf('email policy', 'all'), () => first);
  const { value: policy, set, mergeRecord } = copy;
  useEffect(() => void mergeRecord(first), [first, mergeRecord]);
  const { busy, notice, error, run } = useOneAction();
  const topics = asList(policy.topics).map(asRecord);
  const limit = (key: 'daily_limit' | 'weekly_limit', label: string) => (
    <Field label={label}>
      <ParsedInput
        dir="ltr"
        className="web-ltr"
        inputMode="numeric"
        value={asNumber(policy[key])}
        parse={readLimit}
        format={String}
        onChange={(value) => set({ [key]: value })}
      />
    </Field>
  );
  const save = () =>
    run(async () => {
      const names: Record<string, string> = {
        daily_limit: say('Maximum emails per recipient in 24 hours'),
        weekly_limit: say('Maximum emails per recipient in 7 days'),
        require_confirmation: say('Send only to recipients who confirmed by email'),
      };
      const outcome = await saveOver(copy, {
        read: api.emailPolicy,
        write: api.saveEmailPolicy,
        nameOf: (field) => names[field] ?? say('Topics recipients can choose'),
        sayValue: (_, value) =>
          Array.isArray(value)
            ? value.map((topic) => asText(asRecord(topic).name)).join('\n')
            : typeof value === 'boolean'
              ? value
                ? '✓'
                : '—'
              : String(value ?? ''),
      });
      if (!outcome) return '';
      copy.saved(outcome.value, outcome.saved);
      return say('Settings saved');
    });
  return (
    <div className="ns-stack">
      <EarlierChangesNote copy={copy} />
      <div className="web-grid">
        {limit('daily_limit', say('Maximum emails per recipient in 24 hours'))}
        {limit('weekly_limit', say('Maximum emails per recipient in 7 days'))}
      </div>
      <p className="ns-faint">
        {say(
          '0 means unlimited. Applies across campaigns and flows in this business. Excess messages wait until the next available time.',
        )}
      </p>
      <Tick
        label={say('Send only to recipients who confirmed by email')}
        checked={policy.require_confirmation === true}
        onChange={(require_confirmation) => set({ require_confirmation })}
      />
      {policy.require_confirmation === true && (
        <p className="ns-faint">
          {say(
            'Existing contacts without confirmation will also be skipped. Importing a list is not email confirmation.',
          )}
        </p>
      )}
      <h3>{say('Topics recipients can choose')}</h3>
      {topics.map((topic, at) => (
        <div key={asText(topic.id)} className="ns-row" data-named-row="">
          <TextInput
            className="ns-grow"
            aria-label={say('Topic name')}
            data-row-name=""
            value={asText(topic.name)}
            onChange={(name) => set({ topics: topics.with(at, { ...topic, name }) })}
          />
          <button type="button" className="ghost" onClick={() => set({ topics: topics.toSpliced(at, 1) })}>
            {say('Remove')}
          </button>
        </div>
      ))}
      <div className="ns-row">
        <button
          type="button"
          disabled={topics.length >= MOST_TOPICS}
          onClick={() => set({ topics: [...topics, { id: crypto.randomUUID(), name: '' }] })}
        >
          {say('Add topic')}
        </button>
        <button type="button" className="primary" disabled={busy} onClick={save}>
          {say('Save settings')}
        </button>
      </div>
      <Outcome notice={notice} error={error} />
    </div>
  );
}

/** Asks one contact to confirm the subscription. */
function Confirmation({ sender }: { sender: string }) {
  const { say, lang } = useI18n();
  const { api } = useAudience();
  const copy = useWorkingCopy(useScreen().copyOf('confirmation'), () => ({ address: '' }));
  const { address } = copy.value;
  const { busy, notice, error, run } = useOneAction();
  const request = () => run(() => copy.send(ask));
  async function ask() {
    const contact = await api.contactWithEmail(address);
    if (!contact) throw new Error(say('No unique matching contact'));
    const status = await api.requestEmailConfirmation(contact.id, sender, lang);
    copy.saved({ address }, { address: '' });
    return status === 'sent'
      ? say('Confirmation accepted by the email provider')
      : say('Confirmation added to the sending queue');
  }
  return (
    <section className="aud-builder">
      <h2>{say('Request subscription confirmation')}</h2>
      <Field label={say('Existing contact email')}>
        <TextInput type="email" dir="ltr" value={address} onChange={(text) => copy.set({ address: text })} />
      </Field>
      <div className="ns-row">
        <button type="button" disabled={busy || !address.trim() || !sender} onClick={request}>
          {say('Send confirmation request')}
        </button>
      </div>
      <Outcome notice={notice} error={error} />
    </section>
  );
}
