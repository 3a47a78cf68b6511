// The types of records that the panels of a business show. Each type has only the fields that the app reads.

/** Sent when the owner lets the platform repair a task. The platform refuses if the task has other values by now. */
export interface TaskRepair {
  expected_last_run_id?: string;
  expected_submission_id?: string;
}

export interface AgentTask {
  id: string;
  agent_id?: string;
  agent_name?: string;
  title?: string;
  status?: string;
  last_status?: string;
  next_run_at?: string;
  last_failure_at?: string;
  last_error?: string;
  last_run_id?: string;
  /** Whether the platform no longer runs the task, since it failed too often. */
  dead_lettered?: boolean;
  /** Set if the platform offers to repair the task. */
  owner_repair_action?: TaskRepair;
}

export interface Reactivation {
  ok?: boolean;
  /** Set if the task has changed since the page read it. Then `detail` says how. */
  conflict?: true;
  detail?: string;
}

export interface AgentScreen {
  id: string;
  slug?: string;
  title?: string;
  updated_at?: string;
}

export const MAIL_FOLDERS = ['all', 'inbox', 'sent', 'unread', 'archived'] as const;
export type MailFolder = (typeof MAIL_FOLDERS)[number];

export interface MailMessage {
  id: string;
  agent_id?: string;
  agent_name?: string;
  agent_email_address?: string;
  /** `outbound` for mail that an agent sent. Any other value stands for received mail. */
  direction?: string;
  is_read?: boolean;
  from_name?: string;
  from_email?: string;
  to?: string[];
  subject?: string;
  occurred_at?: string;
  attachments?: { filename?: string; name?: string }[];
  text_body?: string;
  html_body?: string;
  content_redacted?: boolean;
  safe_body?: string;
}

export interface MailboxListing {
  messages?: MailMessage[];
  counts?: { unread?: number; archived?: number };
  agent_counts?: Record<string, { unread?: number }>;
}

export interface AppRecord {
  id: string;
  name?: string;
  tagline?: string;
  description?: string;
  subdomain?: string;
  custom_domain?: string;
  custom_domain_status?: string;
  published?: boolean;
  published_date?: string;
  published_version?: string | number;
  published_url?: string;
  /** The signed-in owner's role in the app of this record: `owner`, `shared` if somebody else shares it, or another. */
  access_role?: string;
  owner_id?: string;
  shared_by_name?: string;
  shared_by_email?: string;
  /** Set if the app has a picture. */
  thumbnail?: unknown;
  updated_date?: string;
  updated_at?: string;
  created_date?: string;
}

export type AppThumbnail = { status: 'ok'; data_url: string } | { status: 'refused' | 'unavailable' };

export interface Credits {
  balance?: number;
  included?: number;
  plan?: string;
}

interface Spent {
  agent_id?: string;
  agent_name?: string;
  credits?: number;
}

export interface SpendLog {
  balance?: Credits;
  totals?: { credits?: number; events?: number };
  by_agent?: (Spent & { is_manager?: boolean; events?: number })[];
  runs?: (Spent & { created_at?: string; channel?: string; status?: string; preview?: string })[];
}

export type BudgetScope = 'agent' | 'business';

/** A monthly limit on the credits that an agent or a business may spend. */
export interface Budget {
  id: string;
  scope?: BudgetScope;
  spent?: number;
  limit?: number;
  pct?: number;
}

/** The monthly limits. Agents and businesses that aren't listed have no limit. */
export interface Budgets {
  warn_pct?: number;
  businesses?: Budget[];
  agents?: Budget[];
  resets_at?: string;
}

export interface Trigger {
  id: string;
  name?: string;
  /** What starts the trigger: `webhook` for another system's request, `watch` for a regular check, or another value. */
  trigger_type?: string;
  status?: string;
  instructions?: string;
  webhook_url?: string;
  schedule?: { type: string; interval_minutes?: number };
  metadata?: { watch?: object };
}

export interface Goal {
  id: string;
  title?: string;
  objective?: string;
  /** The progress from 0 to 100. */
  progress?: number;
  /** The goal is open unless this is `done`. */
  status?: string;
}

export interface Skill {
  id: string;
  title?: string;
  name?: string;
  description?: string;
  instruction?: string;
  inputs?: { name: string; description?: string }[];
  recipe?: { tool?: string }[];
  usage_count?: number;
  visibility?: string;
  granted_agent_ids?: string[];
}

export interface SkillList {
  skills?: Skill[];
  tool_labels?: Record<string, string>;
  /** The label of tools that are missing in `tool_labels`. */
  generic_label?: string;
}

export interface FlowStep {
  id: string;
  /** The position of the step in the flow. The platform doesn't send the steps in this order. */
  idx?: number;
  title?: string;
  instructions?: string;
  status?: string;
}

export interface Flow extends Goal {
  steps?: FlowStep[];
}

/**
 * The fields that the app sends for a new or changed entry. The platform gives a new entry its id. For a change, the id
 * is sent separately.
 */
export type Written<Entry> = Omit<Entry, 'id'>;

export type NewFlow = Written<Goal> & { steps?: Written<FlowStep>[] };
