// The owner's settings on the platform. All fields are always set; missing texts are "", missing numbers 0.

/** Where approval requests can reach the owner, in the order shown. */
export const NOTIFY_CHANNELS = ['email', 'whatsapp', 'telegram'] as const;

export type NotifyChannel = (typeof NOTIFY_CHANNELS)[number];

export interface SettingsProfile {
  name: string;
  email: string;
  planLabel: string;
  /** When the account was made, as the platform writes times. */
  since: string;
  /** The sign-in method. */
  provider: string;
  hasPassword: boolean;
}

export interface UsageSummary {
  planLabel: string;
  total: number;
  used: number;
  remaining: number;
  daysToReset: number | null;
  /** The number of calls on each of the last 30 days. */
  daily: { date: string; value: number }[];
  /** The agents' credits. Both are null if they weren't asked for or couldn't be read. */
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
  /** Whether notices are shown on this computer. */
  desktop: boolean;
}

export interface NotifyChoices {
  channels: string[];
  email: string;
}

export interface CompanyIdentity {
  companyName: string;
  /** The domain of the agents' e-mail addresses. */
  emailDomain: string;
}

/** A tool that needs no approval, for all agents or for one. */
export interface AutoApproveRule {
  tool: string;
  /** The tool's name in the owner's language. */
  label: string;
  scope: 'all' | 'agent';
  agentId: string;
  agentName: string;
}

/** Identifies a rule to add or remove. */
export type AutoApproveKey = Pick<AutoApproveRule, 'tool' | 'scope'> & { agentId?: string };

/** Whether the platform is still preparing the copy of the owner's data. */
export const isBeingPrepared = (latest?: Pick<DataExport, 'status'>) =>
  latest?.status === 'queued' || latest?.status === 'running';

export interface DataExport {
  /** `queued`, `running`, `ready`, `failed` or another. */
  status: string;
  requested: string;
  /** When the e-mailed link expires. */
  expires: string;
}
