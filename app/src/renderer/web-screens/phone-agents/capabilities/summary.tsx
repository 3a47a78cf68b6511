import { UserText } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { moneyText } from './money.ts';
import {
  isPublic,
  type CapabilityAction,
  type CapabilitySource,
  type VoiceCapabilityConfiguration,
} from './records.ts';

/** What a configuration lets the agent do, to read before it is approved. */
export function CapabilitySummary({ configuration }: { configuration: VoiceCapabilityConfiguration }) {
  const { say } = useI18n();
  const { sources, actions, verifier } = configuration;
  return (
    <>
      <ul className="voice-events">
        {sources.map((source) => (
          <li key={source.id}>
            <Source source={source} />
          </li>
        ))}
        {actions.map((action) => (
          <li key={action.id}>
            <Action action={action} />
          </li>
        ))}
      </ul>
      {verifier && (
        <p className="ns-faint">
          {verifier.kind === 'app_email'
            ? say('Verification code sent to the email registered with your business')
            : say('Verification through your connected business system')}
        </p>
      )}
    </>
  );
}

function Source({ source }: { source: CapabilitySource }) {
  const { say } = useI18n();
  const { name, description, fields = [], binding } = source;
  return (
    <>
      <strong dir="auto">{name}</strong>
      <p>
        {isPublic(source)
          ? say('Available to every caller')
          : say('Only the verified customer’s information')}
      </p>
      {description && (
        <p className="muted">
          <UserText text={description} />
        </p>
      )}
      <details>
        <summary>{say('What information is shared?')}</summary>
        <p>
          <UserText text={fields.join(', ')} />
        </p>
        {isPublic(source) && (
          <p className="voice-warning">
            {say(
              'These fields are available from every matching record without verification. Confirm they contain no personal or internal data.',
            )}
          </p>
        )}
        {binding && (
          <p className="ns-faint">
            <UserText
              text={[
                binding.entity,
                ...Object.entries(binding.filters ?? {}).map(([field, value]) => `${field}: ${value}`),
              ].join(' · ')}
            />
          </p>
        )}
      </details>
    </>
  );
}

function Action({ action }: { action: CapabilityAction }) {
  const { say } = useI18n();
  const {
    name,
    description,
    kind,
    requires_verification,
    parameters = [],
    max_daily_runs,
    currency,
  } = action;
  const details = parameters.map(({ label }) => label).join(', ');
  return (
    <>
      <strong dir="auto">{name}</strong>
      <p>
        {requires_verification === false
          ? say('Confirmation before execution · no identity verification')
          : say('Verification and confirmation before execution')}
      </p>
      {description && (
        <p className="muted">
          <UserText text={description} />
        </p>
      )}
      <p className="ns-faint">
        {kind === 'operation'
          ? say('Details the agent collects: {0}. Up to {1} operations a day for the whole business', [
              details || say('No additional details'),
              max_daily_runs || 100,
            ])
          : say('Up to {0} {1} per action · {2} per customer daily · {3} per business daily', [
              moneyText(action.max_amount_minor),
              currency,
              moneyText(action.customer_daily_minor),
              moneyText(action.daily_minor),
            ])}
      </p>
    </>
  );
}
