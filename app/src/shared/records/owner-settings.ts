// The types of the owner's settings on the platform. All fields are set: a missing text is "", a missing number 0.

/** The channels by which the platform can send approval requests to the owner, in the order in which they are shown. */
export const NOTIFY_CHANNELS = ['email', 'whatsapp', 'telegram'] as const;

export type NotifyChannel = (typeof NOTIFY_CHANNELS)[number];

export interface SettingsProfile {
  name: string;
  email: string;
  planLabel: string;
  /** When the account was made, in the platform's format. */
  since: string;
  /** The method by which the owner signs in. */
  provider: string;
  hasPassword: boolean;
}

export interface UsageSummary {
  planLabel: string;
  total: number;
  used: number;
  remaining: number;
  daysToReset: number | null;
  /** The number of AI requests on each of the last 30 days. */
  daily: { date: string; value: number }[];
  /** The agents' credits. Both fields are null if the page didn't ask for them or if they couldn't be read. */
  agentBalance: number | null;
  agentIncluded: number | null;
}

export interface NotifyPrefs {
  channels: NotifyChannel[];
  /** The address to which e-mails about approval requests are sent. If empty, `emailDefault` is used. */
  email: string;
  emailDefault: string;
  telegramChatId: string;
  telegramAgentId: string;
  /** Whether this computer shows desktop notifications. */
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

/** A tool that all agents, or one agent, may use without an approval. */
export interface AutoApproveRule {
  tool: string;
  /** The tool's name in the owner's language. */
  label: string;
  scope: 'all' | 'agent';
  agentId: string;
  agentName: string;
}

/** The fields by which a rule is found when it is added or removed. */
export type AutoApproveKey = Pick<AutoApproveRule, 'tool' | 'scope'> & { agentId?: string };

/** Whether the platform is still preparing the latest copy of the owner's data. */
export const isBeingPrepared = (latest?: Pick<DataExport, 'status'>) =>
  latest?.status === 'queued' || latest?.status === 'running';

export interface DataExport {
  /** `queued`, `running`, `ready`, `failed` or another value. */
  status: string;
  requested: string;
  /** When the link in the e-mail to the owner expires. */
  expires: string;
}
