// Settings for the whole account: name, notices, company name, standing approvals, and exports of the owner's data.
import { DAY_MS } from '../../app/src/shared/durations.ts';
import type { Businesses } from '../businesses/businesses.ts';
import { asText, Refusal, timeIn, timeNow, type Call, type Routes } from '../server/routes.ts';
import type { Plans } from '../credits-and-budgets/plan.ts';
import type { Account, Accounts } from './accounts.ts';

const toolLabels: Record<string, { en: string; he: string }> = {
  'calendar.add': { en: 'Add an appointment', he: 'הוספת פגישה' },
  'offers.send': { en: 'Send a quote', he: 'שליחת הצעת מחיר' },
  'email.send': { en: 'Send an email', he: 'שליחת אימייל' },
};
const alwaysAsked = ['payments.charge'];

const atStart = ({ id }: Account) => ({
  prefs: { channels: ['email'], email: '', telegram_chat_id: '', telegram_agent_id: '' },
  companyName: id === 'owner-dana' ? 'Olive Street' : '',
  /** Tools that agents may use without asking. An empty `agent` stands for all agents. */
  rules: [
    { tool: 'calendar.add', agent: '' },
    ...(id === 'owner-dana' ? [{ tool: 'email.send', agent: 'agent-ben' }] : []),
  ],
  exports: [] as DataExport[],
  choices: { ai_personality: 'friendly', ai_response_length: 'concise' },
});

interface DataExport {
  status: string;
  requested_at: string;
  expires_at: string | null;
}
/** Milliseconds until an export leaves the queue, and until it is ready. */
const exportTakes = { queued: 2000, all: 5000 };

export type OwnerSettings = ReturnType<typeof openOwnerSettings>;

export function openOwnerSettings(accounts: Accounts, { planOf }: Plans, { ownBusinesses }: Businesses) {
  const { accountOf, nameOf, rename, passwords, signIns } = accounts;
  const kept = new Map<Account, ReturnType<typeof atStart>>();

  const settingsOf = (call: Call) => settingsOfAccount(accountOf(call));

  function settingsOfAccount(account: Account) {
    const settings = kept.get(account) ?? atStart(account);
    kept.set(account, settings);
    return settings;
  }

  const profileOf = (account: Account) => ({
    full_name: nameOf(account),
    email: account.email,
    plan_label: planOf(account).label,
    role: 'user',
    created_date: '2026-01-05T08:00:00.000',
    auth_provider: account.id === 'owner-dana' ? 'email' : 'google',
    has_password: true,
    ...settingsOfAccount(account).choices,
  });

  /** Changes only the fields that were sent. A new password ends every session; the answer brings a new one. */
  function changeProfile(call: Call) {
    const account = accountOf(call);
    const { full_name, ai_personality, ai_response_length, current_password, new_password } = call.body;
    if (new_password) {
      if (current_password !== passwords.get(account.id))
        throw new Refusal(400, 'The current password is incorrect.');
      if (asText(new_password).length < 10)
        throw new Refusal(400, 'Choose a password with at least 10 characters.');
    }
    if (typeof full_name === 'string') rename(account, full_name);
    const { choices } = settingsOfAccount(account);
    if (ai_personality) choices.ai_personality = asText(ai_personality);
    if (ai_response_length) choices.ai_response_length = asText(ai_response_length);
    if (!new_password) return { body: profileOf(account) };
    passwords.set(account.id, asText(new_password));
    signIns.end(({ ownerId }) => ownerId === account.id);
    signIns.note(account.id, 'password_change');
    const { token } = signIns.begin(account.id);
    return { body: { ...profileOf(account), token, user: { id: account.id, email: account.email } } };
  }

  function startExport(call: Call) {
    const queued: DataExport = { status: 'queued', requested_at: timeNow(), expires_at: null };
    settingsOf(call).exports.unshift(queued);
    signIns.note(accountOf(call).id, 'data_export');
    const become = (ms: number, next: Partial<DataExport>) =>
      setTimeout(() => void Object.assign(queued, next), ms).unref();
    become(exportTakes.queued, { status: 'running' });
    become(exportTakes.all, { status: 'ready', expires_at: timeIn(7 * 24) });
    return { body: { ...queued } };
  }

  const notifyPrefs = (call: Call) => ({
    body: { prefs: settingsOf(call).prefs, email_default: accountOf(call).email },
  });

  function identity(call: Call) {
    const { companyName } = settingsOf(call);
    const name = companyName.toLowerCase().replace(/[^a-z0-9]/g, '') || 'agents';
    return { body: { company_name: companyName, email_domain: `${name}.practice.example` } };
  }

  function standingApprovals(call: Call) {
    const { rules } = settingsOf(call);
    const language = call.query.get('lang') === 'he' ? 'he' : 'en';
    const toolsOf = (id: string) => rules.filter(({ agent }) => agent === id).map(({ tool }) => tool);
    const agents = ownBusinesses(call)
      .flatMap((business) => business.agents)
      .filter(({ id }) => toolsOf(id).length);
    const body = {
      rules: { all: toolsOf(''), agents: Object.fromEntries(agents.map(({ id }) => [id, toolsOf(id)])) },
      agent_names: Object.fromEntries(agents.map(({ id, name }) => [id, name])),
      tool_labels: Object.fromEntries(rules.map(({ tool }) => [tool, toolLabels[tool]?.[language]])),
    };
    return { body };
  }

  /** Removes one of the owner's standing approvals and returns it. */
  function removeRule(call: Call) {
    const settings = settingsOf(call);
    const { tool, scope, agent_id } = call.body;
    const rule = { tool: asText(tool), agent: scope === 'all' ? '' : asText(agent_id) };
    if (!rule.tool || (scope !== 'all' && !rule.agent))
      throw new Refusal(422, 'A tool and whose it is are required');
    settings.rules = settings.rules.filter(({ tool, agent }) => tool !== rule.tool || agent !== rule.agent);
    return rule;
  }

  const routes: Routes = {
    'GET /api/auth/profile': (call) => ({ body: profileOf(accountOf(call)) }),
    'PUT /api/auth/profile': changeProfile,
    'DELETE /api/auth/account': (call) => {
      const account = accountOf(call);
      if (call.body.confirmation !== 'DELETE') throw new Refusal(400, 'Type DELETE to confirm.');
      accounts.deleteAccount(account);
      return { body: { ok: true } };
    },
    'GET /api/auth/usage': (call) => {
      return { body: usage(planOf(accountOf(call)).label) };
    },

    'GET /api/agents/approval-notify-prefs': notifyPrefs,
    // Replaces the whole record: fields that aren't sent are gone.
    'PUT /api/agents/approval-notify-prefs': (call) => {
      const { channels, email, telegram_chat_id, telegram_agent_id } = call.body;
      settingsOf(call).prefs = {
        channels: Array.isArray(channels) ? channels.map(String) : [],
        email: asText(email),
        telegram_chat_id: asText(telegram_chat_id),
        telegram_agent_id: asText(telegram_agent_id),
      };
      return notifyPrefs(call);
    },

    'GET /api/agents/identity-settings': identity,
    'PUT /api/agents/identity-settings': (call) => {
      const settings = settingsOf(call);
      const name = asText(call.body.company_name);
      if (/[^ -~]/.test(name)) throw new Refusal(400, 'The company name must use Latin letters');
      settings.companyName = name;
      return identity(call);
    },

    'GET /api/agents/auto-approve-rules': standingApprovals,
    'POST /api/agents/auto-approve-rules': (call) => {
      const rule = removeRule(call);
      if (alwaysAsked.includes(rule.tool)) throw new Refusal(400, 'This tool always needs an approval');
      settingsOf(call).rules.push(rule);
      return {};
    },
    'DELETE /api/agents/auto-approve-rules': (call) => {
      removeRule(call);
      return {};
    },

    'GET /api/auth/data-export': (call) => ({ body: { exports: settingsOf(call).exports } }),
    'POST /api/auth/data-export': startExport,
  };

  return {
    routes,
    settingsOfAccount,
    isAlwaysApproved: (call: Call, tool: string, agentId: string) =>
      settingsOf(call).rules.some((rule) => rule.tool === tool && [agentId, ''].includes(rule.agent)),
  };
}

/** The owner's credits, and the number of AI requests on each of the last 45 days. One day has none. */
function usage(plan_label: string) {
  const daily_usage = Array.from({ length: 45 }, (_, index) => ({
    date: new Date(Date.now() - (44 - index) * DAY_MS).toISOString().slice(0, 10),
    calls: index === 38 ? 0 : 20 + ((index * 37) % 60),
  }));
  return {
    plan_label,
    credits_total: 5000,
    credits_total_with_bonus: 5500,
    credits_used: 1840,
    credits_remaining: 3660,
    days_until_reset: 12,
    daily_usage,
  };
}
