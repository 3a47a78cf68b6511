// Plans and credits: the catalogue, checkouts, the payment provider's portal, and invoices.
import { practiceAccounts, type Account } from '../accounts/accounts.ts';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { Refusal, timeIn, timeNow, type Call, type Routes } from '../server/routes.ts';
import { readyInvoices, readyPacks, readyPlans, type ReadyPlan } from './ready-plans.ts';

const PORTAL_REFUSALS = {
  'no-customer': [400, 'No Stripe customer is linked to this user yet'],
  reset: [
    400,
    'The linked Stripe customer belonged to another Stripe mode and was cleared. Please start checkout again.',
  ],
  'not-configured': [503, 'Stripe is not configured'],
} as const;
type PortalRefusal = keyof typeof PORTAL_REFUSALS;

const running = ['active', 'trialing', 'past_due'];
const year = 365 * 24;

export function open({ accounts, plans, errands }: Ground) {
  const { accountOf } = accounts;
  const planOf = (call: Call) => plans.planOf(accountOf(call));
  const catalogue = readyPlans();
  const invoices = new Map([[practiceAccounts[0]!.id, readyInvoices()]]);
  let portalRefusal: PortalRefusal | undefined;
  let cardIsDeclined = false;

  function planWith(id: unknown) {
    const plan = catalogue.find((one) => one.id === id);
    if (!plan) throw new Refusal(404, 'There is no such plan');
    return plan;
  }

  function bill(account: Account, amount: number, description: string) {
    const own = invoices.get(account.id) ?? [];
    invoices.set(account.id, own);
    own.unshift({ date: timeNow(), amount, currency: 'usd', status: 'Paid', description });
  }

  function change(account: Account, next: ReadyPlan, interval: 'monthly' | 'annual') {
    const isFree = next.price === 0;
    const isAnnual = interval === 'annual';
    const renewal = isAnnual ? Math.round(next.price * 12 * 0.8) : next.price;
    Object.assign(plans.planOf(account), {
      id: next.id,
      label: next.label,
      balance: next.agent_credits,
      included: next.agent_credits,
      status: isFree ? '' : 'active',
      renews: isFree ? '' : timeIn(isAnnual ? year : 30 * 24),
      interval,
      renewal,
      attention: false,
    });
    bill(account, renewal, `${next.label} Plan - ${isAnnual ? 'Yearly' : 'Monthly'}`);
  }

  function needsCard() {
    if (cardIsDeclined) throw new Refusal(402, 'The card was declined');
  }

  const routes: Routes = {
    'GET /api/auth/plans': (call) => ({
      body: { plans: catalogue, current_plan: planOf(call).id, annual_discount: 0.2 },
    }),
    'GET /api/auth/credit-packs': (call) => {
      accountOf(call);
      return { body: { enabled: true, packs: readyPacks, expiry_months: 2 } };
    },
    'GET /api/auth/billing-history': (call) => ({
      body: { history: invoices.get(accountOf(call).id) ?? [] },
    }),
    'GET /api/auth/billing/status': (call) => {
      const plan = planOf(call);
      return {
        body: {
          subscription_plan: plan.id,
          subscription_status: plan.attention ? 'past_due' : plan.status,
          current_period_end: plan.renews,
          renewal_amount: plan.renewal,
          billing_interval: plan.interval,
          currency: 'usd',
          customer_linked: plan.isCustomer,
          payment_attention: { needed: plan.attention },
        },
      };
    },
    'POST /api/auth/billing/track': (call) => {
      accountOf(call);
      return {};
    },
    'POST /api/auth/billing/checkout': (call) => {
      const account = accountOf(call);
      const plan = planWith(call.body.target_plan);
      needsCard();
      const checkout_url = errands.begin({
        place: 'checkout',
        what: plan.label,
        finish() {
          plans.planOf(account).isCustomer = true;
          change(account, plan, call.body.billing_interval === 'annual' ? 'annual' : 'monthly');
        },
      });
      return { body: { checkout_url } };
    },
    'POST /api/auth/billing/credit-checkout': (call) => {
      const account = accountOf(call);
      const pack = readyPacks.find(({ id }) => id === call.body.pack_id);
      if (!pack) throw new Refusal(404, 'There is no such pack');
      const what = `${pack.credits} credits`;
      const checkout_url = errands.begin({
        place: 'checkout',
        what,
        finish() {
          plans.planOf(account).balance += pack.credits;
          bill(account, pack.price, what);
        },
      });
      return { body: { checkout_url } };
    },
    'POST /api/auth/billing/portal': (call) => {
      const account = accountOf(call);
      const plan = plans.planOf(account);
      const refusal = portalRefusal ?? (plan.isCustomer ? undefined : 'no-customer');
      if (refusal) {
        const [status, sentence] = PORTAL_REFUSALS[refusal];
        throw new Refusal(status, sentence);
      }
      const url = errands.begin({
        place: 'billing-portal',
        what: 'subscription',
        /** Settles the payment. If `given` names a plan, the owner changes to it. */
        finish(given) {
          plan.attention = false;
          const next = catalogue.find(({ id }) => id === given);
          if (next) change(account, next, plan.interval);
        },
      });
      return { body: { url } };
    },
    'POST /api/auth/billing/cancel-subscription': (call) => {
      const plan = planOf(call);
      if (call.body.confirm !== true) throw new Refusal(400, 'The cancellation has to be confirmed');
      if (!running.includes(plan.status)) throw new Refusal(409, 'No subscription is running');
      plan.status = 'canceled';
      return { body: { ok: true, scheduled_at: plan.renews } };
    },
    'POST /api/auth/change-plan': (call) => {
      const account = accountOf(call);
      const next = planWith(call.body.target_plan);
      needsCard();
      const at = (id: string) => catalogue.findIndex((one) => one.id === id);
      const isLower = at(next.id) < at(plans.planOf(account).id);
      change(account, next, 'monthly');
      return { body: { change: isLower ? 'downgrade' : 'upgrade' } };
    },
    'POST /control/billing': onPress(({ refusal, declined }) => {
      portalRefusal = Object.keys(PORTAL_REFUSALS).find((known) => known === refusal) as PortalRefusal;
      cardIsDeclined = !!declined;
    }),
  };

  const section = () => html`
    <h2>Payments</h2>
    <form method="post" action="/control/billing">
      <label
        >The billing portal
        <select name="refusal">
          <option value="">opens</option>
          ${Object.entries(PORTAL_REFUSALS).map(
            ([name, [, sentence]]) =>
              html`<option value="${name}" ${name === portalRefusal ? 'selected' : ''}>${sentence}</option>`,
          )}
        </select></label
      >
      <label
        ><input name="declined" type="checkbox" ${cardIsDeclined ? 'checked' : ''} /> Cards are
        declined</label
      >
      <button>Save</button>
    </form>
  `;

  const controls = {
    /** Refuses to open the payment portal; without an argument it opens again. */
    refusePortal: (refusal?: PortalRefusal) => void (portalRefusal = refusal),
    declineCards: (isDeclined: boolean) => void (cardIsDeclined = isDeclined),
  };
  return { routes, controls, section } satisfies Area;
}
