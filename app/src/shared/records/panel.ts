// What the panels of the open business show. Each record names the fields we read; more may be there.

/** What a repair must still find, or the task has changed meanwhile. */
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
  /** It failed so often that the platform no longer tries. */
  dead_lettered?: boolean;
  /** Only when the platform offers a repair. */
  owner_repair_action?: TaskRepair;
}

export interface Reactivation {
  ok?: boolean;
  /** The task has changed meanwhile; `detail` says how. */
  conflict?: true;
  detail?: string;
}

export interface AgentScreen {
  id: string;
  slug?: string;
  title?: string;
  updated_at?: string;
}

export type MailFolder = 'all' | 'inbox' | 'sent' | 'unread' | 'archived';

export interface MailMessage {
  id: string;
  agent_id?: string;
  agent_name?: string;
  agent_email_address?: string;
  /** `outbound` is what an agent sent; everything else came in. */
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
  /** `owner`, `shared` or another. */
  access_role?: string;
  owner_id?: string;
  shared_by_name?: string;
  shared_by_email?: string;
  /** Set when the app has a picture. */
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

/** Credits of this month. */
export interface Budget {
  id: string;
  scope?: BudgetScope;
  spent?: number;
  limit?: number;
  pct?: number;
}

/** Whoever is not listed has no limit. */
export interface Budgets {
  warn_pct?: number;
  businesses?: Budget[];
  agents?: Budget[];
  resets_at?: string;
}

export interface Trigger {
  id: string;
  name?: string;
  /** `webhook`, `watch` or another. */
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
  /** From 0 to 100. */
  progress?: number;
  /** Open unless `done`. */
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
  /** For a tool without a name of its own. */
  generic_label?: string;
}

export interface FlowStep {
  id: string;
  /** Its place; the steps come in any order. */
  idx?: number;
  title?: string;
  instructions?: string;
  status?: string;
}

export interface Flow extends Goal {
  steps?: FlowStep[];
}

/** The fields of an entry that is made or changed. The platform gives the id. */
export type Written<Entry> = Omit<Entry, 'id'>;

export type NewFlow = Written<Goal> & { steps?: Written<FlowStep>[] };
