// Credits and what they were spent on, budgets, the plan, and invitations to the account.
import type { Budgets, BudgetScope, SpendLog } from '../../app/src/shared/records/panel.ts';
import type { Agent } from '../businesses/businesses.ts';
import { staff } from '../businesses/collection.ts';
import type { Ground } from '../ground.ts';
import { asText, Refusal, timeAt, type Call, type Routes } from '../server/routes.ts';
import { spentRuns } from './spent-runs.ts';

const MONTH_HOURS = 30 * 24;
const hoursOf: Record<string, number> = { today: 24, '7d': 7 * 24, '30d': MONTH_HOURS };
const sum = (runs: { credits: number }[]) => runs.reduce((total, run) => total + run.credits, 0);

export function spendingRoutes({ accounts, plans, businesses, conversationStore }: Ground): Routes {
  const { accountOf } = accounts;
  function credits(call: Call) {
    const { id, balance, included } = plans.planOf(accountOf(call));
    return { balance, included, plan: id };
  }
  /** Budgets by the id of an agent or a business. At the start 40, 85 and 100 % of these have been spent. */
  const limits = new Map([
    ['business-bakery', 4000],
    ['agent-iris', 800],
    ['agent-ben', 400],
  ]);
  const warnings = new Map<string, number>();

  function spendLog(call: Call): SpendLog {
    const hours = hoursOf[call.query.get('period') ?? ''] ?? Infinity;
    const hidden = call.query.get('hide_heartbeat') === '1' ? 'agent_heartbeat' : '';
    const byAgent = businesses.agentsOf(call).map((agent) => ({
      agent,
      own: spentRuns(conversationStore, agent, hours).filter(({ channel }) => channel !== hidden),
    }));
    const runs = byAgent.flatMap(({ own }) => own);
    return {
      balance: credits(call),
      totals: { credits: sum(runs), events: runs.length },
      by_agent: byAgent
        .filter(({ own }) => own.length)
        .map(({ agent, own }) => ({
          ...staff(agent),
          is_manager: agent.isManager,
          credits: sum(own),
          events: own.length,
        })),
      runs: runs.sort((one, other) => other.created_at.localeCompare(one.created_at)),
    };
  }

  function budgets(call: Call): Budgets {
    const budgetOf = (scope: BudgetScope, id: string, agents: Agent[]) => {
      const limit = limits.get(id);
      const spent = sum(agents.flatMap((agent) => spentRuns(conversationStore, agent, MONTH_HOURS)));
      return limit ? [{ id, scope, spent, limit, pct: Math.round((spent / limit) * 100) }] : [];
    };
    const own = businesses.ownBusinesses(call);
    const now = new Date();
    return {
      warn_pct: warnings.get(accountOf(call).id) ?? 80,
      businesses: own.flatMap(({ id, agents }) => budgetOf('business', id, agents)),
      agents: own.flatMap(({ agents }) => agents).flatMap((agent) => budgetOf('agent', agent.id, [agent])),
      resets_at: timeAt(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + 1)),
    };
  }

  const toOwner = (body: () => object) => (call: Call) => {
    accountOf(call);
    return { body: body() };
  };

  return {
    'GET /api/agents/spend-log': (call) => ({ body: spendLog(call) }),
    'GET /api/agents/credits': (call) => ({ body: credits(call) }),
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
