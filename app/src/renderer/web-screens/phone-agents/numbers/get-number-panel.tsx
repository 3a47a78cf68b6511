import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { isolate } from '../../../words/isolate.ts';
import {
  ErrorLine,
  Field,
  IconButton,
  Ltr,
  Outcome,
  Placeholder,
  TextInput,
  useAsShown,
  useConfirmDialog,
  useOneAction,
} from '../../kit/index.ts';
import { useI18n, useRead, useScreen } from '../../runtime/index.ts';
import { CountryChoices, isSameOffer } from './country-choices.tsx';
import { formatUsdCents } from './money.ts';
import { buyConfirmText, groupOffersByCountry } from './offers.ts';
import { numberActionErrorText, purchaseFailureText } from './owned-numbers.ts';
import { PriceLines } from './price-lines.tsx';
import { readErrorText } from './read-error.ts';
import type { AvailableNumber, NumberOffer, PhoneNumberRecord } from './records.ts';
import { phoneNumbers } from './routes.ts';

interface Props {
  /** The call balance in cents; undefined until it is known. */
  balance?: number;
  incrementSeconds?: number;
  onClose(): void;
  onBuying(isBuying: boolean): void;
  onBought(number: PhoneNumberRecord): void;
  onAddBalance(): void;
}

/** Buys a phone number with the call balance: the owner chooses a country, then one of the numbers on offer there. */
export function GetNumberPanel(props: Props) {
  const { balance, incrementSeconds, onClose, onBuying, onBought, onAddBalance } = props;
  const { say } = useI18n();
  const confirm = useConfirmDialog();
  const isAsShown = useAsShown();
  const offers = useRead('offers', phoneNumbers.offers);
  const [chosen, setChosen] = useState<NumberOffer>();
  const [digits, setDigits] = useState('');
  const [search, setSearch] = useState<{ of: NumberOffer; found: AvailableNumber[] }>();
  const [picked, setPicked] = useState('');
  const { running, busy, error, setError, run } = useOneAction((failure) =>
    numberActionErrorText(failure, say),
  );
  useLayoutEffect(() => {
    if (running !== 'buy') return undefined;
    onBuying(true);
    return () => onBuying(false);
  }, [running]);
  // the button that opened this panel is disabled now and has lost the focus
  const box = useRef<HTMLElement>(null);
  useEffect(() => box.current?.focus(), []);
  /** Request ids of purchases with an unknown outcome. Another try sends the same id, and buys nothing twice. */
  const unanswered = useScreen().begunForAll('purchases', new Map<string, string>());

  const purchasable = offers.data?.filter((one) => one.purchasable) ?? [];
  const offer = purchasable.find((one) => isSameOffer(chosen, one)) ?? purchasable[0];
  /** The phone numbers found for this offer. Those found for another offer have another price, and are ignored. */
  const found = offer && isSameOffer(search?.of, offer) ? search?.found : undefined;
  const country = offer?.country ?? '';
  const quote = useRead(`quote ${country}`, async () => (country ? phoneNumbers.quote(country) : undefined));
  const monthlyCents = offer?.monthly_cents ?? 0;
  const monthly = formatUsdCents(monthlyCents);
  const isShort = !!offer && balance !== undefined && balance < monthlyCents;

  function choose(next: NumberOffer) {
    setChosen(next);
    setSearch(undefined);
    setPicked('');
  }

  const find = (within: NumberOffer) =>
    run(async () => {
      setSearch(undefined);
      setPicked('');
      const numbers = await phoneNumbers.available(within, digits.replace(/[^\d*]/g, ''));
      setSearch({ of: within, found: numbers });
      setPicked(numbers[0]?.phone_number ?? '');
    }, 'search');

  /** Whether the owner sees the current price, which may have changed since the offers were read. */
  async function isPriceShown(shown: NumberOffer) {
    let now: NumberOffer[] = [];
    return isAsShown({
      seen: shown,
      read: async () => (now = await phoneNumbers.offers()).find((one) => isSameOffer(shown, one)),
      show() {
        offers.put(now);
        return quote.reload({ quiet: true });
      },
    });
  }

  async function buy(shown: NumberOffer, phone_number: string) {
    const { country, type } = shown;
    const isSure = await confirm({
      ...buyConfirmText(phone_number, monthlyCents, say),
      confirmLabel: say('Buy number'),
      dedupeKey: 'buy-number',
    });
    if (!isSure) return;
    await run(async () => {
      if (!(await isPriceShown(shown))) return;
      const key = [country, type, phone_number].join(':');
      const request_id = unanswered.get(key) ?? crypto.randomUUID();
      unanswered.set(key, request_id);
      try {
        const bought = await phoneNumbers.buy({ country, type, phone_number, request_id });
        unanswered.delete(key);
        if (bought.status === 'failed') setError(purchaseFailureText(bought.reason, say));
        else onBought(bought);
      } catch (failure) {
        // Only a refusal proves that nothing was bought, and a 429 (too many requests) isn't one. Otherwise another
        // try needs the same request id.
        const { status } = Object(failure) as { status?: number };
        if (status && status < 500 && status !== 429) unanswered.delete(key);
        throw failure;
      }
    }, 'buy');
  }

  return (
    <section ref={box} className="ns-card vn-get" tabIndex={-1} aria-label={say('Get a phone number')}>
      <header className="ns-row">
        <h3 className="ns-grow">{say('Get a phone number for your business')}</h3>
        <IconButton small icon="close" label={say('Close')} disabled={running === 'buy'} onClick={onClose} />
      </header>
      <p className="ns-faint">
        {say(
          'The number belongs to your business alone. Calls to it reach the voice agent you connect, and campaigns can call from it. It is paid monthly from the call balance.',
        )}
      </p>
      <Outcome error={error} />
      {!offers.data &&
        (offers.error === undefined ? (
          <Placeholder label={say('Loading countries and prices…')} rows={3} />
        ) : (
          <ErrorLine
            text={readErrorText(offers.error, say('Couldn’t load countries and prices.'), say)}
            onRetry={() => offers.reload()}
          />
        ))}
      {offers.data && (
        <fieldset className="vn-offers" disabled={running === 'buy'}>
          <legend>{say('Country and number type')}</legend>
          {groupOffersByCountry(offers.data).map((group) => (
            <CountryChoices key={group.country} group={group} chosen={offer} onChoose={choose} />
          ))}
        </fieldset>
      )}
      {offer && (
        <>
          <PriceLines quote={quote.data} type={offer.type} incrementSeconds={incrementSeconds} buying />
          <form
            className="vn-search"
            onSubmit={(event) => {
              event.preventDefault();
              void find(offer);
            }}
          >
            <Field label={say('Digits it should contain (optional)')}>
              <TextInput
                data-passing=""
                dir="ltr"
                className="web-ltr"
                inputMode="numeric"
                autoComplete="off"
                maxLength={16}
                value={digits}
                onChange={setDigits}
              />
            </Field>
            <button type="submit" disabled={busy}>
              {running === 'search' ? say('Searching…') : say('Find numbers')}
            </button>
          </form>
        </>
      )}
      {found && !found.length && (
        <p role="status">{say('No free numbers found. Try other digits, or none.')}</p>
      )}
      {!!found?.length && (
        <fieldset className="vn-offers" disabled={running === 'buy'}>
          <legend>{say('Free numbers')}</legend>
          {found.map(({ phone_number, locality, region }) => (
            <label key={phone_number} className="vn-pick">
              <input
                type="radio"
                name="vn-number"
                checked={picked === phone_number}
                onChange={() => setPicked(phone_number)}
              />
              <Ltr text={phone_number} />
              <span className="muted">{[locality, region].filter(Boolean).join(', ')}</span>
            </label>
          ))}
        </fieldset>
      )}
      {isShort && (
        <p className="vn-short" role="status">
          {say('Your balance, {0}, does not cover the first month, {1}.', [formatUsdCents(balance), monthly])}
          <button type="button" onClick={onAddBalance}>
            {say('Add balance')}
          </button>
        </p>
      )}
      {offer && found && picked && (
        <div className="ns-row">
          <button
            type="button"
            className="primary"
            disabled={busy || isShort}
            onClick={() => buy(offer, picked)}
          >
            {running === 'buy' ? say('Buying…') : say('Buy {0} for {1} a month', [isolate(picked), monthly])}
          </button>
          <span className="ns-faint">{say('{0} is charged from your balance now.', [monthly])}</span>
        </div>
      )}
    </section>
  );
}
