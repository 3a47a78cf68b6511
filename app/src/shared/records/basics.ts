// Records that are sent to pages or come from the platform. Each type has only the fields that we read.

export interface Business {
  id: string;
  name: string;
}

/** Stands for the account's main business until the owner has chosen one. The platform accepts it as an id. */
export const MAIN_BUSINESS = 'default';

export interface BusinessList {
  businesses?: Business[];
  /** Empty until the owner has chosen one. */
  selected: string;
}

/** Two records of the open business; null if the platform didn't answer in time. */
export interface BusinessOverview {
  roster: unknown;
  operations: unknown;
}

export interface Account {
  id?: string;
  email?: string;
  full_name?: string;
  name?: string;
  plan?: string;
  plan_label?: string;
}

/** Values that the platform didn't send are "" or 0. */
export interface AccountPlanSummary {
  plan: string;
  planLabel: string;
  status: string;
  /** When the paid period ends. */
  renews: string;
  balance: number;
  included: number;
  /** Whether the owner must do something about a payment. */
  attention: boolean;
}

export interface InviteCard {
  link: string;
  joined: number;
  credits: number;
}

export type SessionState = SignedOut | SignedIn | NotConfirmed;

/** No session is stored on this computer. */
export interface SignedOut {
  connected: false;
  stale?: undefined;
  unreachable?: undefined;
}

export interface SignedIn {
  connected: true;
  user: Account;
  /** The settings record, without values that may contain the owner's keys. */
  config: Record<string, unknown>;
  device: { id: string; revoked: boolean };
  build: BuildView;
  secret_storage: SecretStorageMode;
}

/** A session is stored, but the platform did not confirm it. */
export interface NotConfirmed {
  connected: false;
  /** The platform no longer accepts the session. */
  stale: boolean;
  /** No usable answer: ask again later. */
  unreachable: boolean;
}

export type SecretStorageMode = 'encrypted' | 'memory' | 'none';

/** The code and address with which the owner confirms a sign-in in the browser. */
export interface ConnectStarted {
  user_code: string;
  verification_uri: string;
  /** In seconds. */
  expires_in: number;
}

/** How a sign-in in the browser ended. */
export type ConnectOutcome =
  | { ok: true; user: Account }
  | { ok: false; reason: 'denied' | 'expired' }
  | { ok: false; reason: 'connection_failed'; error: string };

export type PasswordOutcome =
  | { ok: true; user: Account }
  | {
      ok: false;
      reason: 'wrong_credentials' | 'email_not_verified' | 'too_many_attempts' | 'failed' | 'two_step';
      status: number;
      error: string;
    };

/** Which parts of a sign-out the platform has confirmed. On this computer the sign-out is always complete. */
export interface SessionEnded {
  device_revoked: boolean;
  logged_out: boolean;
}

export interface FeatureView {
  name: string;
  enabled: boolean;
  default: boolean;
  about: string;
  decided_by: 'environment' | 'owner' | 'default';
  locked: boolean;
}

/** The further fields are only set for confined commands: whether this system supports them and whether they work. */
export interface ListedFeature extends FeatureView {
  supported?: boolean;
  available?: boolean;
  unavailable_reason?: string;
}

export interface BuildView {
  version: string;
  platform: string;
  arch: string;
  features: FeatureView[];
  build_sha: string;
  built_at: string;
  build_source: 'package' | 'git' | 'unknown';
  protocol_version: number;
  supported_kinds: string[];
  shell_version: string;
}

export interface AppInfo extends BuildView {
  device_id: string;
  device_name: string;
  device_revoked: boolean;
  server_protocol_version: number;
  /** The platform's public origin, for public files and for links that are handed out. */
  platform_origin: string;
  /** Published apps have subdomains of this domain. */
  app_domain: string;
  /** The script that avatars on an owner's website load. `avatar_console` is the owner's account page at its provider. */
  avatar_script: string;
  avatar_console: string;
  /** The host of the page on which domains are paid for. */
  checkout_host: string;
  /** A further domain of the platform's own site; empty when it has none. */
  second_site_domain: string;
  /** The e-mail addresses of owners whose Business Brain is the platform-wide one. */
  shared_brain_identities: string[];
  /** Whether this build contains the page of the live team. */
  has_team_canvas: boolean;
}

export interface Agent {
  id: string;
  name: string;
  /** A key known to the platform, or a text by the owner. */
  role?: string;
  status?: 'active' | 'paused' | 'draft' | 'archived';
  description?: string;
  persona?: string;
  /** The agent it reports to; empty at the top. */
  manager_agent_id?: string;
  created_at?: string;
  updated_at?: string;
  metadata?: {
    is_agent_manager?: boolean;
    /** A path on the platform. */
    avatar_url?: string;
    /** Changes with the picture. */
    avatar_updated_at?: string | number;
    department_ids?: string[];
    created_from?: string;
    marketing_default?: boolean;
  };
}

/** One agent of the open business with what it is doing. */
export interface AgentSummary {
  agent: Agent;
  last_event?: { created_at?: string } | null;
  pending_approvals?: number;
  working_now_count?: number | null;
  /** All open runs, also waiting or stuck ones. Used only if `working_now_count` is missing. */
  active_count?: number;
}

/** The agent that leads a business's other agents. */
export interface ManagerRef {
  agent_id: string;
  name: string;
  role?: string;
}

/** A message that the app opens in another program, where the owner sends it. */
export interface WrittenMessage {
  /** The recipient's e-mail address. Other services ask for the recipient themselves. */
  to?: string;
  subject?: string;
  body: string;
}
