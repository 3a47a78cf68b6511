import { useEffect, useState } from 'react';
import { saveOver } from '../../../controls/save-over.ts';
import { appInfo } from '../../../shared/app-info.ts';
import {
  Outcome,
  Placeholder,
  RefreshButton,
  StatTile,
  useAsShown,
  useOneAction,
  usePaymentPage,
  useWorkingCopy,
  type RunAction,
} from '../../kit/index.ts';
import { useI18n, useRead, useScreen } from '../../runtime/index.ts';
import { BalanceHistory } from './balance-history.tsx';
import { cardCheckoutUrls, openCheckoutPage, packCheckoutUrls } from './checkout.ts';
import { formatUsdCents, parseUsdAmount } from './money.ts';
import { PricesSection } from './prices-section.tsx';
import type { CallWallet } from './records.ts';
import { callWallet } from './routes.ts';
import { TopUpSection } from './top-up-section.tsx';
import { autoTopUpBounds, autoTopUpCheckText, checkAutoTopUp, rangeText, topUpFields } from './top-up.ts';
import { useReadAgain } from './use-read-again.ts';
import { walletErrorText } from './wallet-texts.ts';

interface Props {
  /** Undefined until it has loaded. */
  wallet?: CallWallet;
  /** Whether the last try to read the wallet failed. */
  hasFailed: boolean;
  /** A sentence about a payment that goes on in the browser, or from which the owner has come back. */
  notice: string;
  /** The history is read again whenever this changes. */
  refreshCount: number;
  /** Reads the wallet again. */
  onChanged(): Promise<unknown>;
  /** Called when the payment page has opened in the browser. */
  onCheckout(): void;
}

/** The call balance: how much there is, how to add to it, and its history. */
export function WalletPanel({ wallet, hasFailed, notice, refreshCount, onChanged, onCheckout }: Props) {
  const speech = useI18n();
  const { say } = speech;
  const acts = useOneAction((failure) => walletErrorText(failure, speech));
  const isAsShown = useAsShown();
  const history = useRead('history', callWallet.history);
  const [savesCard, setSavesCard] = useState(false);
  const copy = useWorkingCopy(useScreen().copyOf('auto top-up', 'all'), () => ({
    threshold: '',
    amount: '',
  }));
  const { value: fields, mergeRecord } = copy;

  useReadAgain(history, refreshCount);

  const settings = wallet?.auto_recharge;
  const saved = settings ? `${settings.threshold_cents}/${settings.amount_cents}` : '';
  useEffect(() => void (settings && mergeRecord(topUpFields(settings))), [saved, mergeRecord]);

  const problem = checkAutoTopUp(fields.threshold, fields.amount, settings?.limits);
  const amounts = {
    threshold_usd: parseUsdAmount(fields.threshold),
    amount_usd: parseUsdAmount(fields.amount),
  };

  /** Runs an action, unless the platform would refuse the typed amounts. Then the owner is told why. */
  const runChecked: RunAction = (act, name) =>
    acts.run(problem ? async () => acts.setError(autoTopUpCheckText(problem, say)) : act, name);
  const payment = usePaymentPage('call balance', {
    opened: onCheckout,
    failed: (failure) => acts.setError(walletErrorText(failure, speech)),
  });
  const running = acts.running || (payment.isOpening() ? 'payment' : '');
  const goToCheckout = (what: string, begin: (origin: string) => Promise<string>) =>
    payment.open(what, async () => begin((await appInfo()).platform_origin), openCheckoutPage);
  /** Whether the owner sees the amounts that will be charged to the card. Somebody else may have changed them. */
  const areAmountsShown = () =>
    isAsShown({
      seen: settings && [settings.enabled, topUpFields(settings)],
      async read() {
        const { auto_recharge: now } = await callWallet.wallet();
        return [now.enabled, topUpFields(now)];
      },
      show: onChanged,
    });
  function buyPack(usd: number) {
    const saveCard = savesCard && canSaveCard;
    const run = saveCard ? runChecked : acts.run;
    const what = `pack ${usd}`;
    return run(async () => {
      if (saveCard && !(await areAmountsShown())) return;
      await goToCheckout(what, (origin) =>
        callWallet.buyPack(usd, packCheckoutUrls(origin, { saveCard }), saveCard ? amounts : undefined),
      );
    }, what);
  }
  const saveCard = () =>
    runChecked(async () => {
      if (!(await areAmountsShown())) return;
      await goToCheckout('card', (origin) => callWallet.saveCard(amounts, cardCheckoutUrls(origin)));
    }, 'card');
  const isOnText = ({ threshold_usd = 0, amount_usd = 0 }: typeof amounts) => {
    const [amount, threshold] = [amount_usd, threshold_usd].map((usd) =>
      formatUsdCents(Math.round(usd * 100)),
    );
    return say('Auto top-up is on: {0} when the balance drops under {1}.', [amount, threshold]);
  };
  /** Switches automatic top-ups on with the amounts shown. */
  const turnOn = () =>
    runChecked(async () => {
      if (!(await areAmountsShown())) return '';
      await copy.send(() => callWallet.setTopUp(amounts));
      copy.saved(fields);
      await onChanged();
      return isOnText(amounts);
    }, 'on');
  const saveAmounts = () =>
    runChecked(async () => {
      let isOnNow = false;
      const outcome = await saveOver(copy, {
        async read() {
          const { auto_recharge: now } = await callWallet.wallet();
          isOnNow = now.enabled;
          return topUpFields(now);
        },
        async write(next) {
          // somebody has switched automatic top-up off meanwhile, and saving amounts must not switch it on again
          if (!isOnNow) return undefined;
          const sent = {
            threshold_usd: parseUsdAmount(next.threshold),
            amount_usd: parseUsdAmount(next.amount),
          };
          await callWallet.setTopUp(sent);
          return sent;
        },
        nameOf(field) {
          const bounds = autoTopUpBounds(settings?.limits);
          return field === 'amount'
            ? say('Top up by (USD, {0})', [rangeText(bounds.amount_min_usd, bounds.amount_max_usd)])
            : say('When the balance drops under (USD, {0})', [
                rangeText(bounds.threshold_min_usd, bounds.threshold_max_usd),
              ]);
        },
      });
      await onChanged();
      if (!outcome) return '';
      return outcome.saved ? isOnText(outcome.saved) : say('Auto top-up is off. The card stays saved.');
    }, 'on');
  const turnOff = () =>
    acts.stop(async () => {
      await callWallet.setTopUp(undefined);
      await onChanged();
      return say('Auto top-up is off. The card stays saved.');
    }, 'off');

  const mayCall = wallet?.enabled === true;
  const canSaveCard = !!settings?.available && !settings.card;
  return (
    <div className="vn-panel">
      <div className="ns-row">
        <h3 className="ns-grow">{say('Balance and payments')}</h3>
        <RefreshButton onClick={() => Promise.all([onChanged(), history.reload({ quiet: true })])} />
      </div>
      <p className="ns-faint">
        {say(
          'One balance for all the calls and numbers of your business. Save a card and the balance tops itself up before it runs out.',
        )}
      </p>
      {notice && <p role="status">{notice}</p>}
      <Outcome notice={acts.notice} error={acts.error} />
      {wallet && settings ? (
        <>
          <div className="vn-tiles">
            <StatTile label={say('Call balance')} displayValue={formatUsdCents(wallet.balance_cents)} />
            <StatTile
              label={say('Added so far')}
              displayValue={formatUsdCents(wallet.lifetime_purchased_cents)}
            />
            <StatTile label={say('Used so far')} displayValue={formatUsdCents(wallet.lifetime_spent_cents)} />
          </div>
          {!mayCall && (
            <p className="voice-warning">
              {say('Phone calls are not open for this account yet, so balance cannot be added right now.')}
            </p>
          )}
          {wallet.charge_exempt && (
            <p>
              {say(
                'Admin account: your calls are not charged. Phone numbers are still charged from the balance.',
              )}
            </p>
          )}
          <section className="vn-part">
            <h3>{say('Add balance')}</h3>
            <p className="ns-faint">
              {say('You pay on Stripe’s secure page. The balance updates once Stripe confirms the payment.')}
            </p>
            <div className="ns-row">
              {wallet.packs_usd.map((usd) => (
                <button key={usd} type="button" disabled={!!running || !mayCall} onClick={() => buyPack(usd)}>
                  {payment.isOpening(`pack ${usd}`) ? say('Opening…') : say('Add ${0}', [usd])}
                </button>
              ))}
            </div>
            {canSaveCard && (
              <label className="vn-check">
                <input
                  type="checkbox"
                  checked={savesCard}
                  disabled={!!running || !mayCall}
                  onChange={({ target }) => setSavesCard(target.checked)}
                />
                {say('Save the card with this payment and turn on auto top-up with the settings below')}
              </label>
            )}
          </section>
          <TopUpSection
            settings={settings}
            mayCall={mayCall}
            running={running}
            isTurningOff={acts.isStopping()}
            problem={problem}
            copy={copy}
            onTurnOn={settings.enabled ? saveAmounts : turnOn}
            onTurnOff={turnOff}
            onSaveCard={saveCard}
          />
        </>
      ) : (
        !hasFailed && <Placeholder label={say('Loading balance…')} />
      )}
      <PricesSection incrementSeconds={wallet?.billing_increment_seconds} />
      <BalanceHistory history={history} />
    </div>
  );
}
