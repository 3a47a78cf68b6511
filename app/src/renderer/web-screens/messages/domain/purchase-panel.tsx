import { useEffect, useRef, useState } from 'react';
import { appInfo } from '../../../shared/app-info.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { formatMoney } from '../../../words/figures.ts';
import {
  Failure,
  Field,
  Ltr,
  TextInput,
  useOneAction,
  usePaymentPage,
  useWorkingCopy,
} from '../../kit/index.ts';
import { useEvery, useI18n, useOutdated, useRead, useScreen, type Speech } from '../../runtime/index.ts';
import {
  checkedCheckout,
  isInProgress,
  isUsable,
  orderStatuses,
  REGISTRANT,
  type DomainOrder,
  type DomainPurchases,
  type DomainQuote,
  type DomainRegistrant,
} from './purchases.ts';

const FOLLOWS_EVERY_MS = 20_000;

interface Props {
  api: DomainPurchases;
  /** Called with the domain on which the owner wants to set up a sender. */
  onSelect(domain: string): void;
  /** Tells which domains were bought through the platform and can be used. */
  onDomainsLoaded(domains: string[]): void;
}

/** Finds a domain, lets the owner buy it in the browser, and follows the order until the domain is ready. */
export function DomainPurchasePanel({ api, onSelect, onDomainsLoaded }: Props) {
  const { say } = useI18n();
  const read = useRead('domain purchases', api.open);
  const [fresh, setFresh] = useState<DomainOrder[]>();
  const [isOpen, setOpen] = useState(false);
  const [error, setError] = useState('');
  const orders = fresh ?? read.data?.orders ?? [];

  const told = useRef(onDomainsLoaded);
  told.current = onDomainsLoaded;
  const usable = orders.filter(isUsable).map(({ domain }) => domain);
  useEffect(() => told.current(usable), [usable.join()]);

  const follow = async () => setFresh(await api.orders());
  const followQuietly = () => follow().catch(() => {}); // if this fails, the next regular check tries again
  const isFollowed = orders.some(isInProgress);
  useEvery(FOLLOWS_EVERY_MS, () => isFollowed && followQuietly());
  useOutdated(() => read.data && followQuietly());

  const payment = usePaymentPage('domain', {
    opened() {
      setOpen(false);
      void followQuietly();
    },
    /** A checkout is never retried automatically: one without an answer may have gone through. */
    failed: () =>
      setError(
        say(
          'Could not open checkout. We will not retry a purchase automatically. Refresh order status before trying again.',
        ),
      ),
  });

  async function refresh() {
    setError('');
    await follow().catch(() => setError(say('Refresh failed')));
  }
  const failure =
    error ||
    (read.error !== undefined && say('Could not load domain purchasing. Reopen this screen to retry.'));
  const statuses = orderStatuses(say);
  return (
    <div className="msg-editor">
      <div>
        <strong>{say('Which domain would you like to use?')}</strong>
        <p className="ns-faint">
          {say(
            'Already have a domain? Enter it in the sender details below. Purchased here? Select it from the list here.',
          )}
        </p>
      </div>
      <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {isOpen ? say('Close domain search') : say('I need a domain — search and buy')}
      </button>
      {isOpen && (
        <Search
          api={api}
          isReady={read.data?.isReady === true}
          registrant={read.data?.registrant}
          onError={setError}
          payment={payment}
        />
      )}
      <Failure>{failure}</Failure>
      <div className="ns-row">
        <strong className="ns-grow">{say('Domains purchased by this account')}</strong>
        <button type="button" className="ghost" onClick={refresh}>
          {say('Refresh order status')}
        </button>
      </div>
      {!orders.length && <p className="muted">{say('No domain orders in this account yet.')}</p>}
      {orders.map((order) => (
        <div key={order.id} className="msg-group">
          <div className="ns-row">
            <span className="ns-grow">
              <strong>
                <Ltr text={order.domain} />
              </strong>
              <br />
              {statuses[order.status] ?? say('Order processing')}
            </span>
            {isUsable(order) && (
              <button type="button" onClick={() => onSelect(order.domain)}>
                {say('Use domain for email setup')}
              </button>
            )}
          </div>
          <p className="ns-faint">{say('Order ID: {0}', [order.id])}</p>
        </div>
      ))}
    </div>
  );
}

const registrantNames = (say: Speech['say']): Record<(typeof REGISTRANT)[number], string> => ({
  first_name: say('First name'),
  last_name: say('Last name'),
  phone_country_code: say('Calling code'),
  phone_number: say('Phone'),
  street: say('Street'),
  street_number: say('Street number'),
  city: say('City'),
  state: say('State / province (if required)'),
  postal_code: say('Postal code'),
  country: say('Country code, e.g. IL'),
});

interface SearchProps {
  api: DomainPurchases;
  isReady: boolean;
  registrant: DomainRegistrant | undefined;
  onError(sentence: string): void;
  payment: ReturnType<typeof usePaymentPage>;
}

function Search({ api, isReady, registrant, onError, payment }: SearchProps) {
  const { say, lang } = useI18n();
  const [typed, setTyped] = useState('');
  const [quote, setQuote] = useState<DomainQuote>();
  const [isFormOpen, setFormOpen] = useState(false);
  const [hasConsented, setConsented] = useState(false);
  const edited = useWorkingCopy(useScreen().copyOf('registrant'), (): Partial<DomainRegistrant> => ({}));
  const consent = useRef<HTMLLabelElement>(null);
  const { running, busy, run } = useOneAction(undefined, consent);
  const person = registrant && { ...registrant, ...edited.value };

  function drop() {
    setQuote(undefined);
    setFormOpen(false);
    setConsented(false);
  }
  const search = () =>
    run(async () => {
      onError('');
      drop();
      await api
        .search(typed.trim())
        .then(setQuote, () => onError(say('Could not check this domain. Check the spelling and retry.')));
    }, 'search');

  const pay = () =>
    run(async () => {
      if (!quote?.available || !hasConsented || !person) return;
      onError('');
      await payment.open(
        quote.domain,
        () => api.checkout(quote, person, lang),
        async ({ address, offer }) => {
          if (offer) {
            setQuote(offer);
            setConsented(false);
            onError(say('The price changed. Review the updated price and consent again.'));
            return false;
          }
          const page = checkedCheckout(address, (await appInfo()).checkout_host);
          const { ok } = await qv2.openExternal(page);
          if (!ok) throw new Error('The page did not open');
          drop(); // even if the screen is hidden by now, the old offer must not stay
          edited.discard();
        },
      );
    }, 'checkout');

  const names = registrantNames(say);
  const price = quote && formatMoney(quote.amount, lang, { currency: quote.currency });
  return (
    <div className="msg-group">
      <p className="ns-faint">
        {say(
          'You get an address of your own, such as hello@your-business.example. No app is needed. Registration creates no mailbox, and sending limits still apply.',
        )}
      </p>
      <form
        className="ns-row"
        onSubmit={(event) => {
          event.preventDefault();
          void search();
        }}
      >
        <TextInput
          required
          data-passing=""
          dir="ltr"
          className="ns-grow"
          aria-label={say('Domain')}
          placeholder="your-business.example"
          disabled={busy}
          value={typed}
          onChange={(text) => {
            setTyped(text);
            drop();
          }}
        />
        <button type="submit" disabled={!isReady || busy || !typed.trim()}>
          {running === 'search' ? say('Checking…') : say('Check availability & price')}
        </button>
      </form>
      {!isReady && (
        <p className="muted">
          {say('Purchasing requires registration, payment and domain setup services to be ready.')}
        </p>
      )}
      {quote && (
        <p role="status">
          <Ltr text={quote.domain} /> ·{' '}
          {quote.available ? (
            <>
              <strong>{price}</strong> · {say('for the first year')}
            </>
          ) : (
            say('Domain unavailable')
          )}
        </p>
      )}
      {quote?.available && (
        <>
          <p className="ns-faint">
            {say('Renewal in later years costs extra; this purchase does not enable automatic renewal.')}
          </p>
          <button type="button" aria-expanded={isFormOpen} onClick={() => setFormOpen(!isFormOpen)}>
            {say('Registration details & checkout')}
          </button>
        </>
      )}
      {quote?.available && isFormOpen && person && (
        <form
          className="msg-editor"
          onSubmit={(event) => {
            event.preventDefault();
            void pay();
          }}
        >
          <Field label={say('Registrant email — signed-in account')}>
            <TextInput readOnly required type="email" dir="ltr" value={person.email} onChange={() => {}} />
          </Field>
          <div className="web-grid">
            {REGISTRANT.map((key) => (
              <Field key={key} label={names[key]}>
                <TextInput
                  required={key !== 'state'}
                  maxLength={key === 'country' ? 2 : 160}
                  value={person[key]}
                  onChange={(text) => edited.set({ [key]: key === 'country' ? text.toUpperCase() : text })}
                />
              </Field>
            ))}
          </div>
          <label ref={consent} className="msg-check">
            <input
              type="checkbox"
              required
              checked={hasConsented}
              onChange={({ target }) => setConsented(target.checked)}
            />
            <span className="ns-grow">
              {say(
                'I authorize one-year registration at the displayed price using these details. Payment takes place in the next step.',
              )}
            </span>
          </label>
          <button
            type="submit"
            className="primary"
            disabled={busy || payment.isOpening() || !hasConsented || !person.email}
          >
            {payment.isOpening() ? say('Opening checkout…') : say('Continue to secure payment')}
          </button>
        </form>
      )}
    </div>
  );
}
