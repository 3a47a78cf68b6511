import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { isolate } from '../../../words/isolate.ts';
import {
  ErrorLine,
  Ltr,
  Outcome,
  Placeholder,
  RefreshButton,
  Table,
  ToneBadge,
  toneOf,
  useAsShown,
  useConfirmDialog,
  useOneAction,
  type Column,
  type RunAction,
} from '../../kit/index.ts';
import { useI18n, useWhileShown, useRead } from '../../runtime/index.ts';
import { GetNumberPanel } from './get-number-panel.tsx';
import { formatUsdCents } from './money.ts';
import { offerName } from './offers.ts';
import { numberActionErrorText, numberStatusView, releaseConfirmText } from './owned-numbers.ts';
import { readErrorText } from './read-error.ts';
import type { CallWallet, PhoneNumberRecord } from './records.ts';
import { phoneNumbers } from './routes.ts';
import { useReadAgain } from './use-read-again.ts';

const FOLLOWS_EVERY_MS = 15_000;

interface Props {
  wallet?: CallWallet;
  /** Changes when the balance may have grown. The phone numbers are then read again. */
  refreshCount: number;
  onWalletChanged(): unknown;
  onAddBalance(): void;
  /** Tells whether a phone number is being bought, paid for or released. Only this panel shows the result. */
  onBusy(isBusy: boolean): void;
}

/** The account's phone numbers, with buttons to buy one, to pay for it again and to release it. */
export function NumbersPanel({ wallet, refreshCount, onWalletChanged, onAddBalance, onBusy }: Props) {
  const speech = useI18n();
  const { say } = speech;
  const confirm = useConfirmDialog();
  const isAsShown = useAsShown();
  const read = useRead('numbers', phoneNumbers.list);
  const box = useRef<HTMLDivElement>(null);
  const acts = useOneAction((failure) => numberActionErrorText(failure, say), box);
  const { running, busy, notice, setNotice, error, setError, forget } = acts;
  const [isGetting, setGetting] = useState(false);
  const [isBuying, setBuying] = useState(false);
  // before the result is painted: the dialog can then be closed at once
  useLayoutEffect(() => onBusy(isBuying || !!running), [isBuying, running]);
  const getButton = useRef<HTMLButtonElement>(null);
  const wasGetting = useRef(false);
  useEffect(() => {
    if (wasGetting.current && !isGetting) getButton.current?.focus();
    wasGetting.current = isGetting;
  }, [isGetting]);
  const numbers = read.data?.numbers;
  const balance = read.data?.balance_cents ?? wallet?.balance_cents;

  const isMoving = !!numbers?.some(({ status }) => ['buying', 'releasing'].includes(status));
  useWhileShown(
    ({ every }) => void (isMoving && every(FOLLOWS_EVERY_MS, () => read.reload({ quiet: true }))),
    [isMoving],
  );

  useReadAgain(read, refreshCount);

  const readAgain = () => Promise.all([read.reload({ quiet: true }), onWalletChanged()]);
  const run: RunAction = (act, name) => acts.run(act, name, readAgain);

  const pay = (number: PhoneNumberRecord) =>
    run(async () => {
      const { id, phone_number, monthly_cents } = number;
      const isStillSo = await isAsShown({
        seen: monthly_cents,
        async read() {
          const now = (await phoneNumbers.list()).numbers.find((one) => one.id === id);
          // somebody else may have paid for the phone number already
          return now && numberStatusView(now, speech).canPay ? now.monthly_cents : undefined;
        },
        show: () => read.reload({ quiet: true }),
      });
      if (!isStillSo) return;
      const values = [isolate(phone_number), formatUsdCents(monthly_cents)];
      if ((await phoneNumbers.renew(id)) !== 'paused') return say('{0} is paid and active again.', values);
      setError(say('The balance does not cover a month of {0}, {1}. Add balance and try again.', values));
    }, `pay ${number.id}`);

  async function release({ id, phone_number }: PhoneNumberRecord) {
    const isSure = await confirm({
      ...releaseConfirmText(phone_number, say),
      confirmLabel: say('Release'),
      danger: true,
      dedupeKey: 'release-number',
    });
    if (!isSure) return;
    await run(async () => {
      const number = [isolate(phone_number)];
      return (await phoneNumbers.release(id)) === 'released'
        ? say('{0} was released.', number)
        : say('{0} no longer answers. The phone provider finishes the release within minutes.', number);
    });
  }

  function bought({ status, phone_number }: PhoneNumberRecord) {
    setGetting(false);
    const number = [isolate(phone_number)];
    setError('');
    setNotice(
      status === 'active'
        ? say(
            '{0} is yours. Connect it to a voice agent in the agent’s Phone tab, or choose it as a campaign caller number.',
            number,
          )
        : say(
            'The phone provider has not confirmed {0} yet. The first month is on hold: it is charged if the number is bought, or returned if not, within minutes.',
            number,
          ),
    );
    void readAgain();
  }

  const acting = (number: PhoneNumberRecord) => {
    const { canPay, canRelease } = numberStatusView(number, speech);
    return (
      <span className="ns-row">
        {canPay && (
          <button type="button" disabled={busy} onClick={() => pay(number)}>
            {running === `pay ${number.id}` ? say('Paying…') : say('Pay now')}
          </button>
        )}
        {canRelease && (
          <button type="button" className="ghost" disabled={busy} onClick={() => release(number)}>
            {say('Release')}
          </button>
        )}
      </span>
    );
  };
  const status = (number: PhoneNumberRecord) => {
    const { label, detail } = numberStatusView(number, speech);
    return (
      <>
        <ToneBadge tone={toneOf('phoneNumber', number.status)}>{label}</ToneBadge>
        {detail && <small className="muted">{detail}</small>}
      </>
    );
  };
  const columns: Column<PhoneNumberRecord>[] = [
    { id: 'number', label: say('Phone number'), cell: ({ phone_number }) => <Ltr text={phone_number} /> },
    { id: 'type', label: say('Country and type'), cell: (number) => offerName(number, speech) },
    { id: 'status', label: say('Status'), stack: true, cell: status },
    {
      id: 'monthly',
      label: say('Monthly'),
      num: true,
      cell: ({ monthly_cents }) => formatUsdCents(monthly_cents),
    },
    { id: 'act', label: say('Actions'), isButtons: true, cell: acting },
  ];
  const startGetting = () => {
    forget();
    setGetting(true);
  };
  const unread = readErrorText(read.error, say('Couldn’t load your phone numbers.'), say);
  const failure = error || (read.error !== undefined && numbers && unread);

  return (
    <div ref={box} className="vn-panel" tabIndex={-1}>
      <div className="ns-row">
        <h3 className="ns-grow">{say('Your phone numbers')}</h3>
        <RefreshButton onClick={() => read.reload({ quiet: true })} />
        <button ref={getButton} type="button" className="primary" disabled={isGetting} onClick={startGetting}>
          {say('Get a number')}
        </button>
      </div>
      <p className="ns-faint">
        {say(
          'A phone number of your business. Connect it to a voice agent in the agent’s Phone tab, and choose it as a caller number in a campaign.',
        )}
      </p>
      <p className="ns-row">
        <span>
          {say('Call balance:')}{' '}
          <strong className="web-ltr">{balance === undefined ? '—' : formatUsdCents(balance)}</strong>
        </span>
        <button type="button" onClick={onAddBalance}>
          {say('Add balance')}
        </button>
      </p>
      <Outcome notice={notice} error={failure || ''} />
      {isGetting && (
        <GetNumberPanel
          balance={balance}
          incrementSeconds={wallet?.billing_increment_seconds}
          onClose={() => setGetting(false)}
          onBuying={setBuying}
          onBought={bought}
          onAddBalance={onAddBalance}
        />
      )}
      {!numbers &&
        (read.error === undefined ? (
          <Placeholder />
        ) : (
          <ErrorLine text={unread} onRetry={() => read.reload()} />
        ))}
      {numbers && !numbers.length && !isGetting && (
        <div className="empty">
          <strong>{say('Your business has no phone number yet.')}</strong>
          <p>
            {say(
              'Buy a number, connect it to a voice agent, and the agent answers the customers who call. Campaigns call only from your business’s own numbers.',
            )}
          </p>
          <button type="button" onClick={startGetting}>
            {say('Get your first number')}
          </button>
        </div>
      )}
      {!!numbers?.length && (
        <Table
          label={say('Your phone numbers')}
          columns={columns}
          rows={numbers}
          narrowRow={{
            title: ({ phone_number }) => <Ltr text={phone_number} />,
            sub: (number) => (
              <>
                {offerName(number, speech)} · {formatUsdCents(number.monthly_cents)}
                <span className="vn-status">{status(number)}</span>
              </>
            ),
            button: acting,
          }}
        />
      )}
      <p className="ns-faint">
        {say(
          'The next month is charged from the balance a few days before the renewal day. When the balance is short, one email goes out, the number keeps answering until its paid month ends and then pauses, and if it stays unpaid it is released on the date shown next to it. Releasing does not refund the current month.',
        )}
      </p>
    </div>
  );
}
