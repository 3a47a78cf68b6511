// Each account's phone numbers and balance for calls, for all areas: `ground.shared(openPhone)`.
import { randomUUID } from 'node:crypto';
import { practiceAccounts } from '../accounts/accounts.ts';
import { Refusal, timeIn, timeNow } from '../server/routes.ts';
import { openLedger, type Hold, type Ledger } from './ledger.ts';
import { countryOf } from './prices.ts';
import { readyMovements, readyNumbers, type OwnedNumber } from './ready-data.ts';

export { callCost, rateOf } from './prices.ts';

const MONTH_HOURS = 30 * 24;
const UNPAID_HOURS = 14 * 24;
/**
 * How long the phone provider takes to sell or release a number. Sales and releases that are under way when the
 * practice platform starts take longer.
 */
const PROVIDER_MS = 5000;
const FIRST_ERRANDS_MS = 60_000;

interface Order {
  country: string;
  type: string;
  phone_number: string;
  request_id: string;
}

interface PhoneAccount {
  ledger: Ledger;
  /** Newest first. */
  numbers: OwnedNumber[];
  /** Bought numbers by request id, so that a repeated request buys nothing more. */
  orders: Map<string, OwnedNumber>;
}

export type Phone = ReturnType<typeof openPhone>;

export function openPhone() {
  const accounts = new Map<string, PhoneAccount>();
  let isOpen = true;
  let cardIsDeclined = false;
  let nextPurchase: 'slow' | 'refused' | undefined;

  function accountOf(owner: string): PhoneAccount {
    let account = accounts.get(owner);
    if (!account) {
      const isReady = owner === practiceAccounts[0]!.id;
      const ledger = openLedger(isReady ? readyMovements() : [], () => cardIsDeclined);
      account = { ledger, numbers: isReady ? readyNumbers() : [], orders: new Map() };
      accounts.set(owner, account);
      for (const number of account.numbers) {
        if (number.status === 'buying')
          finishLater(number, ledger.hold(number.monthly_cents)!, FIRST_ERRANDS_MS);
        if (number.status === 'releasing') releaseLater(number, FIRST_ERRANDS_MS);
      }
    }
    return account;
  }

  function activate(number: OwnedNumber) {
    Object.assign(number, { status: 'active', renews_at: timeIn(MONTH_HOURS), release_at: undefined });
  }
  function finishLater(number: OwnedNumber, hold: Hold, ms = PROVIDER_MS) {
    setTimeout(() => {
      hold.settle(number.monthly_cents);
      activate(number);
    }, ms).unref();
  }
  const free = (number: OwnedNumber) =>
    Object.assign(number, { status: 'released', released_at: timeNow(), release_at: undefined });
  const releaseLater = (number: OwnedNumber, ms = PROVIDER_MS) =>
    void setTimeout(() => free(number), ms).unref();

  function buy(owner: string, { country, type, phone_number, request_id }: Order): OwnedNumber {
    const { ledger, numbers, orders } = accountOf(owner);
    const known = orders.get(request_id);
    if (known) return known;
    const offer = countryOf(country)?.numbers[type];
    if (!offer?.price) throw new Refusal(409, { code: offer?.reason ?? 'country_not_offered' });
    if (isTaken(phone_number)) throw new Refusal(409, { code: 'number_taken' });
    const price = offer.price;
    const hold = ledger.hold(price);
    if (!hold) throw noBalance(ledger, price);
    const way = nextPurchase;
    nextPurchase = undefined;
    const number: OwnedNumber = {
      ...{ id: `number-${randomUUID().slice(0, 8)}`, phone_number, country, type },
      ...{ monthly_cents: price, status: 'buying' },
    };
    numbers.unshift(number);
    orders.set(request_id, number);
    if (way === 'slow') finishLater(number, hold);
    else if (way === 'refused') {
      hold.settle(0);
      Object.assign(number, { status: 'failed', reason: 'purchase_refused' });
    } else {
      hold.settle(price);
      activate(number);
    }
    return number;
  }

  const isTaken = (phone: string) =>
    [...accounts.values()].some(({ numbers }) =>
      numbers.some(
        ({ phone_number, status }) => phone_number === phone && !['released', 'failed'].includes(status),
      ),
    );

  /** Charges a month for a number and activates it. Returns false, and does neither, if the balance is too low. */
  function payMonth({ ledger }: PhoneAccount, number: OwnedNumber) {
    const hold = ledger.hold(number.monthly_cents);
    hold?.settle(number.monthly_cents);
    if (hold) activate(number);
    return !!hold;
  }

  function numberOf(owner: string, id = '') {
    const number = accountOf(owner).numbers.find((one) => one.id === id);
    if (!number) throw new Refusal(404, { code: 'number_not_found' });
    return number;
  }

  return {
    /** Whether accounts can make phone calls. */
    isOpen: () => isOpen,
    ledgerOf: (owner: string) => accountOf(owner).ledger,
    balanceOf: (owner: string) => accountOf(owner).ledger.balance(),
    /** Reserves an amount for a call. Undefined if the balance is too low. */
    hold: (owner: string, cents: number, callId: string) => accountOf(owner).ledger.hold(cents, callId),
    numbersOf: (owner: string) => accountOf(owner).numbers,
    isTaken,
    buy,
    /** Renews a paused number. Returns its new status: still "paused" if the balance doesn't cover a month. */
    renew(owner: string, id?: string) {
      const number = numberOf(owner, id);
      if (number.status === 'paused') payMonth(accountOf(owner), number);
      return number.status;
    },
    /** Gives up a number. Outside the US the provider completes this later. */
    release(owner: string, id?: string) {
      const number = numberOf(owner, id);
      if (!['active', 'paused'].includes(number.status))
        throw new Refusal(409, { code: 'number_not_releasable' });
      if (number.country === 'US') free(number);
      else {
        Object.assign(number, { status: 'releasing', release_at: undefined });
        releaseLater(number);
      }
      return number.status;
    },
    /** Charges the next month for every number. Unpaid numbers are paused, and released a month later. */
    passMonth() {
      for (const account of accounts.values())
        for (const number of account.numbers)
          if (number.status === 'paused') free(number);
          else if (number.status === 'active' && !payMonth(account, number))
            Object.assign(number, {
              status: 'paused',
              release_at: timeIn(UNPAID_HOURS),
              renews_at: undefined,
            });
    },
    openCalls: (on: boolean) => void (isOpen = on),
    declineCard: (isDeclined: boolean) => void (cardIsDeclined = isDeclined),
    cardIsDeclined: () => cardIsDeclined,
    playPurchase: (way: typeof nextPurchase) => void (nextPurchase = way),
  };
}

function noBalance(ledger: Ledger, required_cents: number) {
  return new Refusal(402, { code: 'no_balance', required_cents, balance_cents: ledger.balance() });
}
