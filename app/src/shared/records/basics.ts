// The types of records that are sent to pages or come from the platform, with the fields that the app reads.

export interface Business {
  id: string;
  name: string;
}

/** The id of the account's main business, used until the owner has chosen a business. The platform accepts this id. */
export const MAIN_BUSINESS = 'default';

export interface BusinessList {
  businesses?: Business[];
  /** The id of the chosen business. Empty until the owner has chosen one. */
  selected: string;
  /** The id of the owner who has chosen it. Right after an interrupted sign-in, this isn't the signed-in owner yet. */
  chosen_by: string;
}

/** Two records about the open business. A record is null if the platform didn't answer in time. */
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

/** The owner's plan and credits. Values that the platform didn't send are "" or 0. */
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
interface SignedOut {
  connected: false;
  stale?: undefined;
  unreachable?: undefined;
}

interface SignedIn {
  connected: true;
  user: Account;
  /** The settings record, without values that may contain the owner's keys. */
  config: Record<string, unknown>;
  device: { id: string; revoked: boolean };
  build: BuildView;
  secret_storage: SecretStorageMode;
}

/** A session is stored on this computer, but the platform didn't confirm it. */
interface NotConfirmed {
  connected: false;
  /** Whether the platform no longer accepts the session. */
  stale: boolean;
  /** Whether the platform gave no usable answer, so that the app must ask again later. */
  unreachable: boolean;
}

export type SecretStorageMode = 'encrypted' | 'memory' | 'none';

/** The code and the address with which the owner confirms a sign-in in the browser. */
export interface ConnectStarted {
  user_code: string;
  verification_uri: string;
  /** How long the code is valid, in seconds. */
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

/**
 * A feature that the owner can switch on and off. The fields below are set only for `sandbox`, which keeps commands
 * from changing the owner's files.
 */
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
  /** The platform's public origin, for public files and for links that the owner gives to others. */
  platform_origin: string;
  /** The domain whose subdomains are the owner's published apps. */
  app_domain: string;
  /** The script that shows an avatar on the owner's website. `avatar_console` is the avatar provider's account page. */
  avatar_script: string;
  avatar_console: string;
  /** The host of the page on which the owner pays for a domain. */
  checkout_host: string;
  /** Another domain of the platform's own website; empty if it has none. */
  second_site_domain: string;
  /** The e-mail addresses of owners who use the platform-wide Business Brain instead of one of their own. */
  shared_brain_identities: string[];
  /** Whether this build contains the page of the live team. */
  has_team_canvas: boolean;
}

export interface Agent {
  id: string;
  name: string;
  /** The agent's job: a key that the platform knows, or a text that the owner wrote. */
  role?: string;
  status?: 'active' | 'paused' | 'draft' | 'archived';
  description?: string;
  persona?: string;
  /** The agent that this one reports to. Empty for the highest one. */
  manager_agent_id?: string;
  created_at?: string;
  updated_at?: string;
  metadata?: {
    is_agent_manager?: boolean;
    /** The path of the agent's picture on the platform. */
    avatar_url?: string;
    /** Changes whenever the picture changes. */
    avatar_updated_at?: string | number;
    department_ids?: string[];
    created_from?: string;
    marketing_default?: boolean;
  };
}

/** One agent of the open business, with its current work. */
export interface AgentSummary {
  agent: Agent;
  last_event?: { created_at?: string } | null;
  pending_approvals?: number;
  working_now_count?: number | null;
  /** The number of all open runs, including waiting and stuck ones. Used only if `working_now_count` is missing. */
  active_count?: number;
}

/** The agent that leads a business's other agents. */
export interface ManagerRef {
  agent_id: string;
  name: string;
  role?: string;
}

/** A message that the app opens in another program, so that the owner sends it from there. */
export interface WrittenMessage {
  /** The recipient's e-mail address. Missing for programs that ask for the recipient themselves. */
  to?: string;
  subject?: string;
  body: string;
}
