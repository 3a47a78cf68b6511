import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { ErrorLine, TabList } from '../../kit/index.ts';
import { useI18n, useWhileShown, useOutdated, useRead } from '../../runtime/index.ts';
import { CallDialog } from '../call-dialog.tsx';
import type { PhoneNumbersProps } from '../panel-props.ts';
import { confirmCheckoutReturn } from './checkout.ts';
import './numbers.css';
import { NumbersPanel } from './numbers-panel.tsx';
import { readErrorText } from './read-error.ts';
import { callWallet } from './routes.ts';
import { WalletPanel } from './wallet-panel.tsx';
import { walletErrorText } from './wallet-texts.ts';

/** When the balance is read again after a payment, which the provider takes some time to confirm. */
const READ_AGAIN_MS = [4000, 12_000];

/** The account's phone numbers, and the balance that pays for them and for all calls. */
export default function PhoneNumbersWorkspace({ initialTab, stripeReturn, onClose }: PhoneNumbersProps) {
  const speech = useI18n();
  const { say } = speech;
  const wallet = useRead('wallet', callWallet.wallet);
  const [tab, setTab] = useState(initialTab);
  /** Whether a phone number is being bought, paid for or released. */
  const [isBusy, setBusy] = useState(false);
  /** True from the first purchase or release on: the tab with the numbers then stays drawn, to show the result. */
  const [hasActed, setActed] = useState(false);
  function noteBusy(isBusyNow: boolean) {
    setBusy(isBusyNow);
    if (isBusyNow) setActed(true);
  }
  const panel = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // starts at the top, and focuses the panel if the pressed button has gone with the other tab
    panel.current?.parentElement?.scrollTo(0, 0);
    if (document.activeElement === document.body) panel.current?.focus({ preventScroll: true });
  }, [tab]);
  const [notice, setNotice] = useState('');
  /** Counts up whenever the tabs have to read their own data again. */
  const [refreshCount, setRefreshCount] = useState(0);
  /** How often the owner came back from a payment page. */
  const [returns, setReturns] = useState(0);
  /** The total paid and the saved card when the owner went to a payment page. Undefined once either has changed. */
  const sentWith = useRef<string>(undefined);
  const { lifetime_purchased_cents: paid, auto_recharge: topUp } = wallet.data ?? {};
  const arrived = JSON.stringify([paid, topUp?.card]);
  useEffect(() => {
    if (sentWith.current === undefined || sentWith.current === arrived) return;
    sentWith.current = undefined;
    setNotice('');
  }, [arrived]);

  function readAgain() {
    setRefreshCount((before) => before + 1);
    return wallet.reload({ quiet: true });
  }
  function comeBack() {
    setReturns((before) => before + 1);
    return readAgain();
  }
  function leave() {
    sentWith.current = arrived;
    setNotice(say('Continue in your browser. What you pay or save there appears here when you come back.'));
  }
  /** Reads the balance again when the owner comes back to the app from a payment page in the browser. */
  function noticeReturn(hasReturned: boolean) {
    if (!hasReturned || sentWith.current === undefined) return;
    setNotice(say('What you paid or saved appears here once it’s confirmed.'));
    void comeBack();
  }
  useOutdated(noticeReturn);
  useWhileShown(({ later }) => returns && READ_AGAIN_MS.forEach((ms) => later(ms, readAgain)), [returns]);

  const isTold = useRef(false);
  useEffect(() => {
    if (isTold.current || !stripeReturn || !(stripeReturn.setup || stripeReturn.pack)) return;
    isTold.current = true;
    const isPaid = stripeReturn.pack === 'success';
    void confirmCheckoutReturn(stripeReturn, say)
      .catch((failure: unknown) => walletErrorText(failure, speech))
      .then((text) => {
        setNotice(text);
        return isPaid ? comeBack() : readAgain();
      });
  }, []);

  return (
    <CallDialog
      title={say('Phone numbers and balance')}
      className="wide vn-numbers"
      // can't be closed during a purchase: the owner could open the dialog again and start a second one
      asksItself={isBusy}
      onClose={() => isBusy || onClose()}
    >
      <TabList
        label={say('Phone numbers and balance')}
        items={[
          { id: 'numbers', label: say('Your phone numbers') },
          { id: 'wallet', label: say('Balance and payments') },
        ]}
        current={tab}
        onChange={(next: typeof initialTab) => {
          setTab(next);
          setRefreshCount((before) => before + 1); // a tab that was hidden may be out of date
        }}
        panelId={(id) => `vn-numbers-${id}`}
      />
      {wallet.error !== undefined && (
        <ErrorLine
          text={readErrorText(wallet.error, say('Couldn’t load your call balance.'), say)}
          onRetry={readAgain}
        />
      )}
      <div ref={panel} role="tabpanel" tabIndex={-1} id={`vn-numbers-${tab}`}>
        {(tab === 'numbers' || hasActed) && (
          <div hidden={tab !== 'numbers'}>
            <NumbersPanel
              wallet={wallet.data}
              refreshCount={refreshCount}
              onWalletChanged={() => wallet.reload({ quiet: true })}
              onAddBalance={() => setTab('wallet')}
              onBusy={noteBusy}
            />
          </div>
        )}
        {tab === 'wallet' && (
          <WalletPanel
            wallet={wallet.data}
            hasFailed={wallet.error !== undefined}
            notice={notice}
            refreshCount={refreshCount}
            onChanged={() => wallet.reload({ quiet: true })}
            onCheckout={leave}
          />
        )}
      </div>
    </CallDialog>
  );
}
