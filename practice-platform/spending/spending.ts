// Credits and what they were spent on, budgets, the plan and the invitations of an account.
import type { Budgets, BudgetScope, SpendLog } from '../../app/src/shared/records/panel.ts';
import type { Accounts } from '../accounts/accounts.ts';
import type { Businesses } from '../businesses/businesses.ts';
import { staff } from '../businesses/collection.ts';
import { asText, Refusal, timeAt, timeIn, type Call, type Routes } from '../server/routes.ts';
import type { Plan } from './plan.ts';

/** Every agent has made these runs. */
const runsOfEach = [
  { hoursAgo: 1, credits: 14, channel: 'agent_chat', preview: 'How did the week go?' },
  { hoursAgo: 3, credits: 1, channel: 'heartbeat', preview: 'Nothing new.' },
  { hoursAgo: 60, credits: 32, channel: 'agent_task', preview: 'The weekly summary is ready.' },
  { hoursAgo: 400, credits: 85, channel: 'email', preview: 'Answered a question about an order.' },
];
const hoursOf: Record<string, number> = { today: 24, '7d': 7 * 24, '30d': 30 * 24 };
const sum = (runs: { credits: number }[]) => runs.reduce((total, run) => total + run.credits, 0);

export function spendingRoutes({ accountOf }: Accounts, businesses: Businesses, plan: Plan): Routes {
  const credits = () => ({ balance: plan.balance, included: plan.included, plan: 'business' });
  /** By the id of an agent or a business. */
  const limits = new Map([
    ['business-bakery', 2000],
    ['agent-iris', 150],
  ]);
  const warnings = new Map<string, number>();

  function spendLog(call: Call): SpendLog {
    const hours = hoursOf[call.query.get('period') ?? ''] ?? Infinity;
    const hidden = call.query.get('hide_heartbeat') === '1' ? 'heartbeat' : '';
    const counted = runsOfEach.filter(({ hoursAgo, channel }) => hoursAgo <= hours && channel !== hidden);
    const agents = businesses.agentsOf(call);
    const runs = counted.flatMap(({ hoursAgo, ...run }) =>
      agents.map((agent) => ({
        ...run,
        ...staff(agent),
        status: 'completed',
        created_at: timeIn(-hoursAgo),
      })),
    );
    return {
      balance: credits(),
      totals: { credits: sum(runs), events: runs.length },
      by_agent: agents.map((agent) => ({
        ...staff(agent),
        is_manager: agent.isManager,
        credits: sum(counted),
        events: counted.length,
      })),
      runs,
    };
  }

  function budgets(call: Call): Budgets {
    const budgetOf = (scope: BudgetScope, id: string, spent: number) => {
      const limit = limits.get(id);
      return limit ? [{ id, scope, spent, limit, pct: Math.round((spent / limit) * 100) }] : [];
    };
    const own = businesses.ownBusinesses(call);
    const now = new Date();
    return {
      warn_pct: warnings.get(accountOf(call).id) ?? 80,
      businesses: own.flatMap(({ id, agents }) => budgetOf('business', id, agents.length * sum(runsOfEach))),
      agents: own.flatMap(({ agents }) => agents).flatMap(({ id }) => budgetOf('agent', id, sum(runsOfEach))),
      resets_at: timeAt(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + 1)),
    };
  }

  const toOwner = (body: () => object) => (call: Call) => {
    accountOf(call);
    return { body: body() };
  };

  return {
    'GET /api/agents/spend-log': (call) => ({ body: spendLog(call) }),
    'GET /api/agents/credits': toOwner(credits),
    'GET /api/agents/budgets': (call) => ({ body: budgets(call) }),
    'PUT /api/agents/budgets': (call) => {
      const { scope, id, monthly_credits, warn_pct } = call.body;
      const own = businesses.ownBusinesses(call);
      const known: { id: string }[] = scope === 'business' ? own : own.flatMap(({ agents }) => agents);
      if (!known.some((one) => one.id === id)) throw new Refusal(404, 'Nobody of that id can have a budget');
      limits.set(asText(id), Number(monthly_credits));
      if (warn_pct) warnings.set(accountOf(call).id, Number(warn_pct));
      return { body: budgets(call) };
    },

    'GET /api/auth/billing/status': toOwner(() => ({
      subscription_plan: credits().plan,
      subscription_status: 'active',
      current_period_end: plan.renews,
      payment_attention: { needed: plan.attention },
    })),
    'GET /api/referral/my-code': (call) => ({
      body: { code: accountOf(call).id.replace('owner', 'friend-of') },
    }),
    'GET /api/referral/my-stats': toOwner(() => ({
      total_referrals: 2,
      referral_credits_earned: 400,
      share_credits_earned: 50,
    })),
  };
}
