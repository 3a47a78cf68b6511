// Phone numbers, the balance for calls, and the payments that add to it.
import { randomUUID } from 'node:crypto';
import { practiceAccounts } from '../accounts/accounts.ts';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { asText, limitOf, lostAnswer, refuse, Refusal, type Call, type Routes } from '../server/routes.ts';
import { liveCallRoutes } from './live-calls.ts';
import { countries, countryOf, freeNumbers, incomingRate, offersOf, outgoingRates } from './prices.ts';
import { openPhone } from './store.ts';

const PACKS_USD = [10, 20, 50, 100];
const LIMITS = { threshold_min_usd: 2, threshold_max_usd: 100, amount_min_usd: 10, amount_max_usd: 500 };
/** Milliseconds until the payment provider confirms a payment. */
const CONFIRMED_AFTER_MS = 2000;

interface TopUp {
  threshold_cents: number;
  amount_cents: number;
}

interface Checkout {
  owner: string;
  isConfirmed: boolean;
  /** Set if the owner's payment card is also saved, for automatic top-ups. */
  topUp?: TopUp;
}

export function open(ground: Ground) {
  const { accounts, errands, shared } = ground;
  const phone = shared(openPhone);
  const checkouts = new Map<string, Checkout>();
  const ownerOf = (call: Call) => accounts.accountOf(call).id;
  let losesPurchase = false;
  /** The address to which the browser returned after the last payment. */
  let returnedTo = '';

  /** Reads two amounts in dollars and checks them against the platform's limits. */
  function topUpFrom(threshold: unknown, amount: unknown): TopUp {
    const { threshold_min_usd, threshold_max_usd, amount_min_usd, amount_max_usd } = LIMITS;
    const isWithin = (value: unknown, min: number, max: number): value is number =>
      typeof value === 'number' && value >= min && value <= max;
    if (!isWithin(threshold, threshold_min_usd, threshold_max_usd))
      throw refuse(
        422,
        'invalid_threshold',
        `Choose a threshold from $${threshold_min_usd} to $${threshold_max_usd}.`,
      );
    if (!isWithin(amount, amount_min_usd, amount_max_usd))
      throw refuse(422, 'invalid_amount', `Choose an amount from $${amount_min_usd} to $${amount_max_usd}.`);
    if (amount < threshold) throw refuse(422, 'amount_below_threshold');
    return { threshold_cents: Math.round(threshold * 100), amount_cents: Math.round(amount * 100) };
  }

  function checkout(call: Call, what: string, cents: number, topUp?: TopUp) {
    if (!phone.isOpen()) throw refuse(403, 'disabled');
    const [owner, session] = [ownerOf(call), `cs_${randomUUID().replaceAll('-', '')}`];
    const { success_url, cancel_url } = call.body;
    const own: Checkout = { owner, topUp, isConfirmed: false };
    checkouts.set(session, own);
    const checkout_url = errands.begin({
      place: 'checkout',
      what,
      finish() {
        returnedTo = asText(success_url).replace('{CHECKOUT_SESSION_ID}', session);
        setTimeout(() => {
          own.isConfirmed = true;
          const ledger = phone.ledgerOf(owner);
          if (cents) ledger.add({ entry_type: 'purchase', amount_cents: cents });
          if (topUp) saveCard(own);
        }, CONFIRMED_AFTER_MS).unref();
      },
      refuse: () => void (returnedTo = asText(cancel_url)),
    });
    return { body: { checkout_url } };
  }

  function saveCard({ owner, topUp }: Checkout) {
    const ledger = phone.ledgerOf(owner);
    const exp_year = new Date().getFullYear() + 3;
    ledger.saveCard({ brand: 'visa', last4: '4242', exp_month: 8, exp_year });
    ledger.setTopUp({ ...topUp, enabled: true });
  }

  const routes: Routes = {
    'GET /api/voice-calls/wallet': (call) => {
      const wallet = phone.ledgerOf(ownerOf(call)).wallet();
      return {
        body: {
          ...wallet,
          ...{ enabled: phone.isOpen(), charge_exempt: false },
          ...{ packs_usd: PACKS_USD, billing_increment_seconds: 60 },
          auto_recharge: { ...wallet.auto_recharge, available: true, limits: LIMITS },
        },
      };
    },
    'GET /api/voice-calls/wallet/history': (call) => ({
      body: phone.ledgerOf(ownerOf(call)).history(limitOf(call, 50)),
    }),
    'POST /api/voice-calls/wallet/checkout': (call) => {
      const {
        amount_usd,
        auto_recharge_threshold_usd: threshold,
        auto_recharge_amount_usd: amount,
      } = call.body;
      const pack = PACKS_USD.find((one) => one === amount_usd);
      if (!pack) throw new Refusal(400, 'Unknown call-minutes pack');
      const topUp = threshold === undefined ? undefined : topUpFrom(threshold, amount);
      return checkout(call, `$${pack} for calls`, pack * 100, topUp);
    },
    'POST /api/voice-calls/wallet/auto-recharge/setup': (call) => {
      const { threshold_usd, amount_usd } = call.body;
      return checkout(call, 'card for calls', 0, topUpFrom(threshold_usd, amount_usd));
    },
    'POST /api/voice-calls/wallet/auto-recharge/confirm': (call) => {
      const own = checkouts.get(asText(call.body.session_id));
      if (own?.owner !== ownerOf(call)) throw refuse(404, 'not_found');
      if (!own.topUp) throw refuse(409, 'not_auto_recharge');
      if (!own.isConfirmed) throw refuse(409, 'invalid_session');
      return { body: { ok: true } };
    },
    'PUT /api/voice-calls/wallet/auto-recharge': (call) => {
      const ledger = phone.ledgerOf(ownerOf(call));
      const { enabled, threshold_usd, amount_usd } = call.body;
      if (enabled) {
        if (!ledger.hasCard()) throw refuse(409, 'card_required');
        ledger.setTopUp({ ...topUpFrom(threshold_usd, amount_usd), enabled: true });
      } else ledger.setTopUp({ enabled: false });
      return { body: { ok: true } };
    },

    'GET /api/voice-flows/numbers': (call) => {
      const owner = ownerOf(call);
      return { body: { numbers: phone.numbersOf(owner), balance_cents: phone.balanceOf(owner) } };
    },
    'GET /api/voice-flows/numbers/offers': () => ({ body: { offers: countries.flatMap(offersOf) } }),
    'GET /api/voice-flows/numbers/quote': ({ query }) => {
      const country = countryOf(query.get('country') ?? '');
      if (!country) throw refuse(404, 'country_not_offered');
      const numbers = offersOf(country).map((offer) => ({
        ...offer,
        incoming_calls: offer.purchasable ? incomingRate(offer.country, offer.type) : null,
      }));
      return { body: { numbers, outgoing_calls: outgoingRates } };
    },
    'GET /api/voice-flows/numbers/available': ({ query }) => {
      const [country, type, contains] = ['country', 'type', 'contains'].map((key) => query.get(key) ?? '');
      const [locality, region] = countryOf(country!)?.place ?? [];
      const numbers = freeNumbers(country!, type!, contains!)
        .filter((number) => !phone.isTaken(number))
        .slice(0, 8)
        .map((phone_number) => ({ phone_number, locality, region }));
      return { body: { numbers } };
    },
    'POST /api/voice-flows/numbers': (call) => {
      const [country, type, phone_number, request_id] = [
        ...['country', 'type', 'phone_number', 'request_id'].map((key) => asText(call.body[key])),
      ] as [string, string, string, string];
      if (!phone_number || !request_id) throw refuse(422, 'invalid_request');
      const body = phone.buy(ownerOf(call), { country, type, phone_number, request_id });
      if (!losesPurchase) return { body };
      losesPurchase = false;
      return lostAnswer;
    },
    'POST /api/voice-flows/numbers/{id}/renew': (call) => ({
      body: { status: phone.renew(ownerOf(call), call.ids.id) },
    }),
    'POST /api/voice-flows/numbers/{id}/release': (call) => ({
      body: { status: phone.release(ownerOf(call), call.ids.id) },
    }),

    ...liveCallRoutes(ground),

    'POST /control/phone': onPress(({ calls, declined, purchase, month, balance }) => {
      if (month) return phone.passMonth();
      if (balance) controls.setBalance(practiceAccounts[0]!.id, Number(balance) * 100);
      controls.openCalls(!!calls);
      controls.declineCard(!!declined);
      controls.playPurchase(asText(purchase));
    }),
  };

  const controls = {
    /** Allows or forbids phone calls for all accounts. */
    openCalls: phone.openCalls,
    /** Sets whether charges to saved payment cards fail. */
    declineCard: phone.declineCard,
    /** The next purchase of a number takes a while, is refused, or succeeds without an answer. */
    playPurchase(way: string) {
      losesPurchase = way === 'unanswered';
      phone.playPurchase(way === 'slow' || way === 'refused' ? way : undefined);
    },
    balanceOf: phone.balanceOf,
    /** Sets the balance by adding a credit, or a call that cost the difference. */
    setBalance(owner: string, cents: number) {
      const ledger = phone.ledgerOf(owner);
      const more = cents - ledger.balance();
      if (more > 0) ledger.add({ entry_type: 'admin_grant', amount_cents: more });
      else ledger.hold(-more, 'call-practice')?.settle(-more);
    },
    returnedTo: () => returnedTo,
  };

  const section = () => html`
    <h2>Phone numbers and balance</h2>
    <form method="post" action="/control/phone">
      <label><input name="calls" type="checkbox" ${phone.isOpen() ? 'checked' : ''} /> Calls are open</label>
      <label
        ><input name="declined" type="checkbox" ${phone.cardIsDeclined() ? 'checked' : ''} /> The saved card
        is declined</label
      >
      <label
        >The next number is
        <select name="purchase">
          <option value="">bought</option>
          <option value="slow">bought slowly</option>
          <option value="refused">refused</option>
          <option value="unanswered">bought, and the answer lost</option>
        </select></label
      >
      <label>Dana’s balance in dollars <input name="balance" type="number" min="0" /></label>
      <button>Save</button>
      <button name="month" value="yes">A month passes</button>
    </form>
    ${returnedTo ? html`<p>The last payment led back to ${returnedTo}</p>` : ''}
  `;

  return { routes, controls, section } satisfies Area;
}
