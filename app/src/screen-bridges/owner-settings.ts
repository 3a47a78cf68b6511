/** Reads and changes the owner's settings on the platform. All fields of the results are set. */
import {
  asFields,
  asList,
  asNumber,
  asRecords,
  textOrJson,
  type Fields,
} from '../foundation/outside-values.ts';
import { makeTurns } from '../foundation/turns.ts';
import { readCredits } from '../platform/account-cards.ts';
import { api } from '../platform/client.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import { loadConfig, popUpsWanted, saveConfig } from '../settings/settings-record.ts';
import { cut } from '../shared/cut.ts';
import { route } from '../shared/platform-path.ts';
import {
  NOTIFY_CHANNELS,
  type AutoApproveKey,
  type AutoApproveRule,
  type CompanyIdentity,
  type DataExport,
  type NotifyChannel,
  type NotifyChoices,
  type NotifyPrefs,
  type SettingsProfile,
  type UsageSummary,
} from '../shared/records/owner-settings.ts';

const PROFILE = '/api/auth/profile';
const NOTIFY = '/api/agents/approval-notify-prefs';
const IDENTITY = '/api/agents/identity-settings';
const RULES = '/api/agents/auto-approve-rules';
const EXPORTS = '/api/auth/data-export';

const LONGEST_NAME = 120;
const LONGEST_EMAIL = 200;
const SHOWN_DAYS = 30;
const SHOWN_EXPORTS = 3;
/** Saves wait for each other, so a lost connection must not block them for ever. */
const SAVE_LIMIT = { timeoutMs: 30_000 };

const ask = async (...call: Parameters<typeof api>) => asFields(await api(...call));
const trimmed = (value: unknown, most: number) => cut(textOrJson(value).trim(), most);

export async function readProfile(): Promise<SettingsProfile> {
  const { full_name, email, plan_label, created_date, auth_provider, has_password } = await ask(
    'GET',
    PROFILE,
  );
  return {
    name: textOrJson(full_name),
    email: textOrJson(email),
    planLabel: textOrJson(plan_label),
    since: textOrJson(created_date),
    provider: textOrJson(auth_provider) || 'email',
    hasPassword: Boolean(has_password),
  };
}

export async function setName(given: string) {
  const name = trimmed(given, LONGEST_NAME);
  if (!name) throw new Error('empty name');
  await api('PUT', PROFILE, { full_name: name });
  return { name };
}

export async function readUsage(wanted?: { agentCredits?: boolean }): Promise<UsageSummary> {
  const [usage, credits] = await Promise.all([
    ask('GET', '/api/auth/usage'),
    wanted?.agentCredits === false ? null : readCredits().catch(() => null),
  ]);
  const days = usage['days_until_reset'] ?? null;
  return {
    planLabel: textOrJson(usage['plan_label']),
    total: asNumber(usage['credits_total_with_bonus']) || asNumber(usage['credits_total']),
    used: asNumber(usage['credits_used']),
    remaining: asNumber(usage['credits_remaining']),
    daysToReset: days === null ? null : asNumber(days),
    daily: asRecords(usage['daily_usage'])
      .slice(-SHOWN_DAYS)
      .map(({ date, calls }) => ({ date: textOrJson(date), value: asNumber(calls) })),
    agentBalance: credits && asNumber(credits.balance),
    agentIncluded: credits && asNumber(credits.included),
  };
}

export async function readNotify(): Promise<NotifyPrefs> {
  const answer = await ask('GET', NOTIFY);
  const { channels, email, telegram_chat_id, telegram_agent_id } = prefsOf(answer);
  return {
    channels: channels.filter(isNotifyChannel),
    email,
    emailDefault: textOrJson(answer['email_default']),
    telegramChatId: telegram_chat_id,
    telegramAgentId: telegram_agent_id,
    desktop: popUpsWanted(),
  };
}

const saves = makeTurns();

/** Changes how the owner is notified. Saves run in turn, since the platform only accepts the whole record. */
export function setNotify({ channels, email }: Partial<NotifyChoices> = {}): Promise<NotifyChoices> {
  const session = loadSessionSecret();
  return saves.take([NOTIFY], async () => {
    const prefs = prefsOf(await ask('GET', NOTIFY, undefined, SAVE_LIMIT));
    if (Array.isArray(channels)) prefs.channels = channels.filter(isNotifyChannel);
    if (typeof email === 'string') prefs.email = trimmed(email, LONGEST_EMAIL);
    // another owner may have signed in since this save was requested
    if (loadSessionSecret() !== session) throw new Error('signed out meanwhile');
    const saved = prefsOf(await ask('PUT', NOTIFY, prefs, SAVE_LIMIT));
    return { channels: saved.channels, email: saved.email };
  });
}

function prefsOf({ prefs }: Fields) {
  const { channels, email, telegram_chat_id, telegram_agent_id } = asFields(prefs);
  return {
    channels: asList(channels).map(textOrJson),
    email: textOrJson(email),
    telegram_chat_id: textOrJson(telegram_chat_id),
    telegram_agent_id: textOrJson(telegram_agent_id),
  };
}

const isNotifyChannel = (name: string): name is NotifyChannel =>
  NOTIFY_CHANNELS.some((known) => known === name);

export function setDesktopNotify(on: boolean): boolean {
  return saveConfig({ approval_notifications: Boolean(on) }).approval_notifications !== false;
}

export async function readIdentity(): Promise<CompanyIdentity> {
  return identityOf(await ask('GET', IDENTITY));
}

/** Sets the company's name. The platform decides whether the name may be empty. */
export async function setIdentity(companyName: string): Promise<CompanyIdentity> {
  return identityOf(await ask('PUT', IDENTITY, { company_name: trimmed(companyName, LONGEST_NAME) }));
}

function identityOf({ company_name, email_domain }: Fields): CompanyIdentity {
  return { companyName: textOrJson(company_name), emailDomain: textOrJson(email_domain) };
}

/** The rules for tools that need no approval. Rules for all agents come first. */
export async function readAutoApprove(): Promise<AutoApproveRule[]> {
  const path = route`/api/agents/auto-approve-rules?lang=${loadConfig().ui_language || undefined}`;
  const { rules, agent_names, tool_labels } = await ask('GET', path);
  const { all, agents } = asFields(rules);
  const rulesOf = (tools: unknown, scope: AutoApproveRule['scope'], agentId = '', agentName = '') =>
    asList(tools)
      .map(textOrJson)
      .filter(Boolean)
      .map((tool) => ({ tool, label: textOrJson(asFields(tool_labels)[tool]), scope, agentId, agentName }));
  return [
    ...rulesOf(all, 'all'),
    ...Object.entries(asFields(agents)).flatMap(([id, tools]) =>
      rulesOf(tools, 'agent', id, textOrJson(asFields(agent_names)[id])),
    ),
  ];
}

/** Lets agents use a tool without an approval. Fails for tools that always need one. */
export const addAutoApprove = (rule: AutoApproveKey) => sendRule('SET', rule);

export const removeAutoApprove = (rule: AutoApproveKey) => sendRule('DELETE', rule);

async function sendRule(method: 'SET' | 'DELETE', { tool, scope, agentId }: Partial<AutoApproveKey> = {}) {
  await api(method, RULES, {
    tool: textOrJson(tool),
    scope: scope === 'all' ? 'all' : 'agent',
    agent_id: textOrJson(agentId),
  });
  return true;
}

/** The latest exports, the newest first. */
export async function readExports(): Promise<DataExport[]> {
  const { exports } = await ask('GET', EXPORTS);
  return asRecords(exports)
    .slice(0, SHOWN_EXPORTS)
    .map(({ status, requested_at, expires_at }) => ({
      status: textOrJson(status),
      requested: textOrJson(requested_at),
      expires: textOrJson(expires_at),
    }));
}

/** Requests an export of the owner's data. When the export is ready, the platform sends a link by e-mail. */
export async function startExport() {
  const { status } = await ask('POST', EXPORTS);
  return { status: textOrJson(status) || 'queued' };
}
