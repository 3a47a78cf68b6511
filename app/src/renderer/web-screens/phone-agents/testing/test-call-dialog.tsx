import { useState } from 'react';
import { Dialog, Field, Icon, Ltr, Options, useOneAction, UserText } from '../../kit/index.ts';
import { useI18n, useRead, type Speech } from '../../runtime/index.ts';
import { phoneErrorText } from '../errors.ts';
import { formatUsdCents } from '../numbers/money.ts';
import type { TestCallProps } from '../panel-props.ts';
import { firstEngine, testCallBlocker, type Blocker, type PhoneOptions } from './phone-options.ts';
import { testingApi } from './requests.ts';

/** Lets the published agent call the owner's own phone. */
export default function TestCallDialog(props: TestCallProps) {
  const { profile, dirty, onClose, onReview, onStarted } = props;
  const { say } = useI18n();
  const { data: options, error: unread } = useRead('options', testingApi.phoneOptions);
  const [picked, setPicked] = useState<{ line?: string; engine?: string }>({});
  // a failed request may still have begun a call, which costs money: the owner is asked to check before trying again
  const { busy, error, run } = useOneAction(
    (failure) =>
      `${phoneErrorText(failure, say)} ${say('If dialing has started, check live calls before trying again.')}`,
  );

  const line = picked.line ?? options?.numbers[0] ?? '';
  const engine = picked.engine ?? (options && firstEngine(options)) ?? '';
  const blocker = testCallBlocker(profile, dirty, options, line);

  const call = ({ conversation_engines }: PhoneOptions) =>
    run(async () =>
      onStarted(await testingApi.callMe(profile, line, conversation_engines.length > 1 ? engine : undefined)),
    );

  return (
    <Dialog
      title={say('Call me for a test')}
      busy={busy}
      onClose={onClose}
      error={unread === undefined ? error : phoneErrorText(unread, say)}
      actions={
        <button
          type="button"
          className="primary"
          disabled={busy || !options || !!blocker}
          onClick={() => options && call(options)}
        >
          <Icon name="phone" />
          {busy ? say('Requesting call…') : say('Call me now')}
        </button>
      }
    >
      <div className="ns-stack">
        <p>
          <strong>
            <UserText text={profile.name} />
          </strong>
        </p>
        <p className="muted">
          {say('Talk to the agent on your phone and watch its flow advance here during the call.')}
        </p>
        {options && (
          <CallSettings
            options={options}
            line={line}
            engine={engine}
            disabled={busy}
            onChange={(change) => setPicked({ ...picked, ...change })}
          />
        )}
        {!options && unread === undefined && <p role="status">{say('Checking call settings…')}</p>}
        <p className="ns-faint">
          {say(
            'This uses the published revision and its active permissions. Confirmed actions may change real data.',
          )}
        </p>
        {blocker && (
          <div className="voice-warning" role="note">
            <p>{blockerTexts(say)[blocker]}</p>
            {(dirty || !profile.published_id) && (
              <button type="button" onClick={onReview}>
                {say('Review & publish')}
              </button>
            )}
            {options && !options.owner_phone && <a href="/agents">{say('Open Agents')}</a>}
          </div>
        )}
      </div>
    </Dialog>
  );
}

const blockerTexts = (say: Speech['say']): Record<Blocker, string> => ({
  unsaved: say('Save your edits and review the revision before calling.'),
  paused: say('This agent is paused. Enable and save it first.'),
  unpublished: say('Publish the first revision to test the flow by phone.'),
  phone_off: say('Phone calls are currently disabled for this account.'),
  no_owner_phone: say('Verify your number in an agent’s phone settings on the Agents page.'),
  no_line: say('Your business has no phone number to call from yet. Get one under Numbers and balance.'),
});

interface SettingsProps {
  options: PhoneOptions;
  line: string;
  engine: string;
  disabled: boolean;
  onChange(change: { line?: string; engine?: string }): void;
}

function CallSettings({ options, line, engine, disabled, onChange }: SettingsProps) {
  const { say } = useI18n();
  const engines: Record<string, string> = {
    eleven_agents: say('ElevenLabs Agents'),
    realtime: say('Realtime voice'),
  };
  return (
    <>
      <p>
        {say('Your verified phone')} <Ltr text={options.owner_phone || '—'} />
      </p>
      <Field label={say('The agent’s outgoing line')}>
        <select
          className="web-ltr"
          value={line}
          disabled={disabled}
          onChange={({ target }) => onChange({ line: target.value })}
        >
          <Options of={options.numbers.map((number) => [number, number])} />
        </select>
      </Field>
      {options.conversation_engines.length > 1 && (
        <>
          <Field label={say('Engine for this test call')}>
            <select
              aria-label={say('Test conversation engine')}
              value={engine}
              disabled={disabled}
              onChange={({ target }) => onChange({ engine: target.value })}
            >
              <Options of={options.conversation_engines.map((one) => [one, engines[one] ?? 'Zevovozo'])} />
            </select>
          </Field>
          <p className="ns-faint">{say('For this call only. The platform default stays unchanged.')}</p>
        </>
      )}
      <Price options={options} />
    </>
  );
}

function Price({ options }: { options: PhoneOptions }) {
  const { say } = useI18n();
  const { charge_exempt, price_cents_per_minute, billing_increment_seconds, max_call_minutes } = options;
  return (
    <p>
      {charge_exempt
        ? say('Operator account: no wallet charge. Provider costs are still recorded.')
        : say('Price per minute: {price} · Billed per started {seconds} seconds', {
            price: formatUsdCents(price_cents_per_minute),
            seconds: billing_increment_seconds,
          })}
      {' · '}
      {say('Up to {0} minutes', [max_call_minutes])}
    </p>
  );
}
