import {
  Field,
  EarlierChangesNote,
  Ltr,
  NumberInput,
  ToneBadge,
  type useWorkingCopy,
} from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { AutoTopUp } from './records.ts';
import { formatPlatformDateTime } from './times.ts';
import {
  autoTopUpBounds,
  autoTopUpCheckText,
  cardLabel,
  rangeText,
  topUpFailureText,
  type TopUpProblem,
} from './top-up.ts';

interface Props {
  settings: AutoTopUp;
  /** Whether the account may make phone calls. */
  mayCall: boolean;
  /** The name of the action that is running. */
  running: string;
  isTurningOff: boolean;
  /** The amounts as typed, in dollars. */
  copy: ReturnType<typeof useWorkingCopy<{ threshold: string; amount: string }>>;
  problem?: TopUpProblem;
  onTurnOn(): void;
  onTurnOff(): void;
  onSaveCard(): void;
}

/** Automatic top-up: a saved card is charged before the balance runs out. */
export function TopUpSection(props: Props) {
  const { settings, mayCall, running, isTurningOff, copy, problem, onTurnOn, onTurnOff, onSaveCard } = props;
  const { value: fields, set } = copy;
  const { say, lang } = useI18n();
  const { enabled, available, card, last_failure } = settings;
  const isBusy = !!running || isTurningOff;
  const bounds = autoTopUpBounds(settings.limits);
  const failedAt = last_failure && formatPlatformDateTime(last_failure.at, lang);
  return (
    <section className="vn-part">
      <h3>
        {say('Auto top-up')}{' '}
        <ToneBadge tone={enabled ? 'green' : 'default'}>{enabled ? say('On') : say('Off')}</ToneBadge>
      </h3>
      <p className="ns-faint">
        {say(
          'When the balance drops under the threshold, the saved card is charged the top-up amount once. At most {0} top-ups a day. The card details stay at Stripe; we keep only the brand, the last 4 digits and the expiry.',
          [settings.daily_cap],
        )}
      </p>
      {!available && (
        <p className="voice-warning">{say('Auto top-up is switched off on the platform right now.')}</p>
      )}
      <p>
        {card ? (
          <>
            {say('Saved card:')} <Ltr text={cardLabel(card, say)} />
          </>
        ) : (
          say('No saved card.')
        )}
      </p>
      {last_failure && (
        <p className="voice-warning">
          {failedAt
            ? say('The last top-up failed ({0}): {1}', [failedAt, topUpFailureText(last_failure, say)])
            : say('The last top-up failed: {0}', [topUpFailureText(last_failure, say)])}{' '}
          {!enabled && say('Auto top-up was turned off. Save a card again to turn it back on.')}
        </p>
      )}
      <EarlierChangesNote copy={copy} />
      <div className="web-grid">
        <Field
          label={say('When the balance drops under (USD, {0})', [
            rangeText(bounds.threshold_min_usd, bounds.threshold_max_usd),
          ])}
        >
          <NumberInput
            value={fields.threshold}
            disabled={isBusy}
            aria-invalid={problem?.code === 'invalid_threshold' || undefined}
            onChange={(threshold) => set({ threshold })}
          />
        </Field>
        <Field label={say('Top up by (USD, {0})', [rangeText(bounds.amount_min_usd, bounds.amount_max_usd)])}>
          <NumberInput
            value={fields.amount}
            disabled={isBusy}
            aria-invalid={(problem && problem.code !== 'invalid_threshold') || undefined}
            onChange={(amount) => set({ amount })}
          />
        </Field>
      </div>
      {problem && (
        <p className="voice-warning" role="status">
          {autoTopUpCheckText(problem, say)}
        </p>
      )}
      <div className="ns-row">
        {card && !enabled && (
          <button
            type="button"
            className="primary"
            disabled={isBusy || !!problem || !available}
            onClick={onTurnOn}
          >
            {running === 'on' ? say('Turning on…') : say('Turn on auto top-up')}
          </button>
        )}
        {card && enabled && (
          <>
            <button type="button" disabled={isBusy || !!problem} onClick={onTurnOn}>
              {running === 'on' ? say('Saving…') : say('Save threshold and amount')}
            </button>
            {/* locked while amounts are saved, since saving them would switch automatic top-up on again */}
            <button type="button" disabled={isTurningOff || running === 'on'} onClick={onTurnOff}>
              {isTurningOff ? say('Turning off…') : say('Turn off auto top-up')}
            </button>
          </>
        )}
        <button type="button" disabled={isBusy || !!problem || !available || !mayCall} onClick={onSaveCard}>
          {running === 'card'
            ? say('Opening Stripe…')
            : card
              ? say('Replace the card')
              : say('Save a card with Stripe')}
        </button>
      </div>
    </section>
  );
}
