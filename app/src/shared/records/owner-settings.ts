// The owner's settings that the platform keeps. Every field is there: a missing text is empty, a missing number 0.

/** Where approval requests can reach the owner, in the order shown. */
export const NOTIFY_CHANNELS = ['email', 'whatsapp', 'telegram'] as const;

export type NotifyChannel = (typeof NOTIFY_CHANNELS)[number];

export interface SettingsProfile {
  name: string;
  email: string;
  planLabel: string;
  /** A platform time. */
  since: string;
  /** How the owner signs in. */
  provider: string;
  hasPassword: boolean;
}

export interface UsageSummary {
  planLabel: string;
  total: number;
  used: number;
  remaining: number;
  daysToReset: number | null;
  /** The calls of the last 30 days. */
  daily: { date: string; value: number }[];
  /** Both null when the agents' credits were not wanted, or could not be read. */
  agentBalance: number | null;
  agentIncluded: number | null;
}

export interface NotifyPrefs {
  channels: NotifyChannel[];
  /** Empty means `emailDefault`. */
  email: string;
  emailDefault: string;
  telegramChatId: string;
  telegramAgentId: string;
  /** Notices on this computer. */
  desktop: boolean;
}

export interface NotifyChoices {
  channels: string[];
  email: string;
}

export interface CompanyIdentity {
  companyName: string;
  /** Of the agents' e-mail addresses. */
  emailDomain: string;
}

/** A tool that runs without asking: for all agents, or for one. */
export interface AutoApproveRule {
  tool: string;
  /** The tool's name in the owner's language. */
  label: string;
  scope: 'all' | 'agent';
  agentId: string;
  agentName: string;
}

/** What names a rule when it is added or removed. */
export type AutoApproveKey = Pick<AutoApproveRule, 'tool' | 'scope'> & { agentId?: string };

export interface DataExport {
  /** `queued`, `running`, `ready`, `failed`, or whatever else the platform says. */
  status: string;
  requested: string;
  /** Until when the e-mailed link works. */
  expires: string;
}
