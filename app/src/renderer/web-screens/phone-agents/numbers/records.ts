// Reads what the platform answers about phone numbers and the call balance. Amounts are US cents, unless named dollars.
import { asList, asNumber, asRecord, asText, texts } from '../../../screens/host/index.ts';

/** Reads an amount in cents; undefined if the platform names none, since an unknown price isn't a price of 0. */
const centsOf = (value: unknown) => (asText(value) === '' ? undefined : asNumber(value));

export interface CallRate {
  rate_cents_per_minute?: number;
  /** Charged once for each outgoing call. */
  per_call_cents?: number;
  /** "reference" if this is an upper limit, because the exact rate isn't known. */
  route_source: string;
}

/** A type of phone number in one country. `reason` says why it can't be bought. */
export interface NumberOffer {
  country: string;
  type: string;
  purchasable: boolean;
  monthly_cents?: number;
  reason: string;
  /** The price of incoming calls, which only a quote has. */
  incoming_calls?: CallRate;
}

export interface OutgoingRates {
  lowest?: CallRate;
  highest?: CallRate;
}

/** What phone numbers and calls cost in one country. */
export interface NumberQuote {
  numbers: NumberOffer[];
  outgoing_calls: OutgoingRates;
}

export interface AvailableNumber {
  phone_number: string;
  locality: string;
  region: string;
}

/** A phone number that the account has bought, or has tried to buy. */
export interface PhoneNumberRecord {
  id: string;
  phone_number: string;
  country: string;
  type: string;
  monthly_cents: number;
  status: string;
  renews_at: string;
  /** When an unpaid number will be released. */
  release_at: string;
  released_at: string;
  /** Why the phone number couldn't be bought. */
  reason: string;
}

function readRate(value: unknown): CallRate | undefined {
  if (!value) return undefined;
  const { rate_cents_per_minute, per_call_cents, route_source } = asRecord(value);
  return {
    rate_cents_per_minute: centsOf(rate_cents_per_minute),
    per_call_cents: centsOf(per_call_cents),
    route_source: asText(route_source),
  };
}

export function readOffer(value: unknown): NumberOffer {
  const { purchasable, monthly_cents, incoming_calls } = asRecord(value);
  return {
    ...texts(value, 'country', 'type', 'reason'),
    purchasable: purchasable === true,
    monthly_cents: centsOf(monthly_cents),
    incoming_calls: readRate(incoming_calls),
  };
}

export function readQuote(value: unknown): NumberQuote {
  const { numbers, outgoing_calls } = asRecord(value);
  const { lowest, highest } = asRecord(outgoing_calls);
  return {
    numbers: asList(numbers).map(readOffer),
    outgoing_calls: { lowest: readRate(lowest), highest: readRate(highest) },
  };
}

export function readAvailable(value: unknown): AvailableNumber {
  return texts(value, 'phone_number', 'locality', 'region');
}

export function readNumber(value: unknown): PhoneNumberRecord {
  const record = asRecord(value);
  return {
    ...texts(record, 'id', 'phone_number', 'country', 'type', 'status', 'renews_at', 'release_at'),
    ...texts(record, 'released_at', 'reason'),
    monthly_cents: asNumber(record.monthly_cents),
  };
}

export interface SavedCard {
  brand: string;
  last4: string;
  exp_month: number;
  exp_year: number;
}

/** An automatic top-up, successful or not. `reason` says why it failed or was skipped. */
export interface TopUpAttempt {
  created_at: string;
  status: string;
  reason: string;
  amount_cents: number;
}

export interface AutoTopUp {
  enabled: boolean;
  /** False while the platform has switched automatic top-ups off for everybody. */
  available: boolean;
  card?: SavedCard;
  /** 0 if the owner hasn't saved amounts. */
  threshold_cents: number;
  threshold_usd: number;
  amount_cents: number;
  amount_usd: number;
  daily_cap: number;
  last_failure?: { at: string; reason: string };
  limits: Record<string, unknown>;
}

export interface CallWallet {
  balance_cents: number;
  lifetime_purchased_cents: number;
  lifetime_spent_cents: number;
  /** Whether the account may make phone calls. If not, balance can't be added. */
  enabled: boolean;
  /** Whether calls are free for this account. It still pays for its phone numbers. */
  charge_exempt: boolean;
  packs_usd: number[];
  billing_increment_seconds?: number;
  auto_recharge: AutoTopUp;
}

function readCard(value: unknown): SavedCard | undefined {
  if (!value) return undefined;
  const { brand, last4, exp_month, exp_year } = asRecord(value);
  return {
    brand: asText(brand),
    last4: asText(last4),
    exp_month: asNumber(exp_month),
    exp_year: asNumber(exp_year),
  };
}

function readAutoTopUp(value: unknown): AutoTopUp {
  const record = asRecord(value);
  const { at, reason } = asRecord(record.last_failure);
  const number = (key: string) => asNumber(record[key]);
  return {
    enabled: record.enabled === true,
    available: record.available !== false,
    card: readCard(record.card),
    threshold_cents: number('threshold_cents'),
    threshold_usd: number('threshold_usd'),
    amount_cents: number('amount_cents'),
    amount_usd: number('amount_usd'),
    daily_cap: number('daily_cap') || 3,
    last_failure: record.last_failure ? { at: asText(at), reason: asText(reason) } : undefined,
    limits: asRecord(record.limits),
  };
}

export function readWallet(value: unknown): CallWallet {
  const record = asRecord(value);
  const number = (key: string) => asNumber(record[key]);
  return {
    balance_cents: number('balance_cents'),
    lifetime_purchased_cents: number('lifetime_purchased_cents'),
    lifetime_spent_cents: number('lifetime_spent_cents'),
    enabled: record.enabled === true,
    charge_exempt: record.charge_exempt === true,
    packs_usd: asList(record.packs_usd).map(asNumber),
    billing_increment_seconds: number('billing_increment_seconds') || undefined,
    auto_recharge: readAutoTopUp(record.auto_recharge),
  };
}

/** One movement of the balance. Positive amounts were added. */
export interface WalletEntry {
  created_at: string;
  entry_type: string;
  amount_cents: number;
  balance_after_cents: number;
  card_brand: string;
  card_last4: string;
  reference: string;
  call_id: string;
  /** How much of a reserved amount was charged. */
  used_cents: number;
}

export interface WalletHistory {
  entries: WalletEntry[];
  attempts: TopUpAttempt[];
}

function readEntry(value: unknown): WalletEntry {
  const record = asRecord(value);
  return {
    ...texts(record, 'created_at', 'entry_type', 'card_brand', 'card_last4', 'reference', 'call_id'),
    amount_cents: asNumber(record.amount_cents),
    balance_after_cents: asNumber(record.balance_after_cents),
    used_cents: asNumber(record.used_cents),
  };
}

export function readHistory(value: unknown): WalletHistory {
  const { entries, auto_recharge_attempts } = asRecord(value);
  return {
    entries: asList(entries).map(readEntry),
    attempts: asList(auto_recharge_attempts).map((one) => {
      const { amount_cents } = asRecord(one);
      return {
        ...texts(one, 'created_at', 'status', 'reason'),
        amount_cents: asNumber(amount_cents),
      };
    }),
  };
}
