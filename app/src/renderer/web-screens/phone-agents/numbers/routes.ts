// All requests about phone numbers and the call balance. Both belong to the account, so no request names a business.
import { route } from '../../../../shared/platform-path.ts';
import { asList, asNumber, asRecord, asText } from '../../../screens/host/index.ts';
import { voiceCallsRequest, voiceFlowsRequest } from '../request.ts';
import {
  readAvailable,
  readHistory,
  readNumber,
  readOffer,
  readQuote,
  readWallet,
  type NumberOffer,
} from './records.ts';

const post = (body: object = {}) => ({ method: 'POST' as const, body });
const ask = (body: object = {}) => ({ method: 'ASK' as const, body });
/** With a time limit, since the owner can't close the dialog until the answer comes. */
const awaited = (body?: object) => ({ ...post(body), timeoutMs: 60_000 });
const statusIn = (answer: unknown) => asText(asRecord(answer).status);

export const phoneNumbers = {
  async list() {
    const { numbers, balance_cents } = asRecord(await voiceFlowsRequest(route`/numbers`));
    return { numbers: asList(numbers).map(readNumber), balance_cents: asNumber(balance_cents) };
  },
  offers: async () => asList(asRecord(await voiceFlowsRequest(route`/numbers/offers`)).offers).map(readOffer),
  quote: async (country: string) =>
    readQuote(await voiceFlowsRequest(route`/numbers/quote?country=${country}`)),
  async available({ country, type }: NumberOffer, contains: string) {
    const path = route`/numbers/available?country=${country}&type=${type}&contains=${contains}`;
    return asList(asRecord(await voiceFlowsRequest(path)).numbers).map(readAvailable);
  },
  buy: async (order: { country: string; type: string; phone_number: string; request_id: string }) =>
    readNumber(await voiceFlowsRequest(route`/numbers`, { ...awaited(order), method: 'SET' })),
  /** Returns "paused" if the balance doesn't cover a month. */
  renew: async (id: string) => statusIn(await voiceFlowsRequest(route`/numbers/${id}/renew`, awaited())),
  /** Returns "released" if the release is already complete. */
  release: async (id: string) =>
    statusIn(await voiceFlowsRequest(route`/numbers/${id}/release`, { ...awaited(), method: 'SET' })),
};

/** Where the browser goes after a payment. */
interface ReturnAddresses {
  success_url: string;
  cancel_url: string;
}

interface TopUpAmounts {
  threshold_usd?: number;
  amount_usd?: number;
}

const checkoutIn = (answer: unknown) => asText(asRecord(answer).checkout_url);

export const callWallet = {
  wallet: async () => readWallet(await voiceCallsRequest(route`/wallet`)),
  history: async () => readHistory(await voiceCallsRequest(route`/wallet/history?limit=50`)),
  /** Returns the address of the payment page. With `topUp` the card is saved there, for automatic top-ups. */
  async buyPack(amount_usd: number, addresses: ReturnAddresses, topUp: TopUpAmounts | undefined) {
    const body = {
      amount_usd,
      ...addresses,
      ...(topUp && {
        auto_recharge_threshold_usd: topUp.threshold_usd,
        auto_recharge_amount_usd: topUp.amount_usd,
      }),
    };
    return checkoutIn(await voiceCallsRequest(route`/wallet/checkout`, ask(body)));
  },
  /** Returns the address of the page where the owner saves a payment card. */
  saveCard: async (topUp: TopUpAmounts, addresses: ReturnAddresses) =>
    checkoutIn(await voiceCallsRequest(route`/wallet/auto-recharge/setup`, ask({ ...topUp, ...addresses }))),
  /** Switches automatic top-up on with these amounts, or off without any. */
  setTopUp: (topUp: TopUpAmounts | undefined) =>
    voiceCallsRequest(route`/wallet/auto-recharge`, {
      method: 'PUT',
      body: { enabled: !!topUp, ...topUp },
    }),
  confirmCard: (session_id: string) =>
    voiceCallsRequest(route`/wallet/auto-recharge/confirm`, ask({ session_id })),
};
