// The owner's rules for what agents may do on this computer, what is asked of them, and what they answer.

export const MODES = ['ask', 'accept_edits', 'bypass', 'read_only'] as const;
export type PermissionMode = (typeof MODES)[number];

export type FolderAccess = 'read' | 'write';
export type Decision = 'allow' | 'ask' | 'deny';

/**
 * Why something is protected: it is this app's own profile, a place that holds secrets or the system, a file that holds
 * logins, or one that some program runs or takes its commands from.
 */
export type Protection = 'app_data' | 'sensitive' | 'logins' | 'commands';

/** In the place of an agent's id. */
export const EVERY_AGENT = '*';

export interface WorkFolder {
  id: string;
  /** With links resolved. */
  path: string;
  access: FolderAccess;
  /** "*" is every agent. */
  agent_id: string;
  added_at: string;
  /** It came with an answer on a card. Such a folder opens, and never confines. */
  granted?: true;
}

/** Only a folder that the owner added by hand takes the rest of the disk away. */
export const confines = ({ granted }: WorkFolder) => !granted;

export interface PolicyRule {
  id: string;
  effect: Decision;
  /** A kind of action; "*" is every kind. */
  kind: string;
  /** Empty is every request of the kind. */
  pattern: string;
  /**
   * The real path of the only folder in which it allows a command or a job of another AI program; missing in one that holds
   * everywhere. Empty allows a job where the owner or this app chooses its folders.
   */
  cwd?: string;
  /** The pattern is a whole command line, letter by letter. */
  whole?: true;
  /** "*" is every agent. */
  agent_id: string;
  created_at: string;
}

export type NewRule = Pick<PolicyRule, 'effect' | 'kind'> &
  Partial<Pick<PolicyRule, 'pattern' | 'cwd' | 'whole' | 'agent_id'>>;

export interface PermissionPolicy {
  version: number;
  /** As stored: it still says "bypass" when the bypass has ended. Readers want the effective mode. */
  mode: PermissionMode;
  /** What a bypass that ends by time falls back to. */
  previous_mode: PermissionMode;
  /** Epoch milliseconds; 0 is no end. */
  bypass_until: number;
  /** The same in seconds since the computer's start, which nobody can set: from when, until when, and which start. */
  bypass_uptime?: [from: number, until: number, start?: number];
  /** An agent that has work folders must stay inside them. */
  confine: boolean;
  folders: WorkFolder[];
  rules: PolicyRule[];
  /** By agent id: a mode that takes the place of `mode`. */
  agents: Record<string, { mode: PermissionMode }>;
  /** Digests of the command lines with which the owner lets MCP servers start. */
  known_starts: string[];
}

/** The code of the failure when the policy's file is there but makes no sense. */
export const POLICY_BROKEN = 'policy_broken';

/** What the main window sees. */
export interface PolicyView extends PermissionPolicy {
  effective_mode: PermissionMode;
  modes: PermissionMode[];
}

/** What the platform, and so the agents, may know. */
export interface PublicPolicy {
  mode: PermissionMode;
  bypass_until: number;
  confined_to_work_folders: boolean;
  work_folders: Pick<WorkFolder, 'path' | 'access' | 'agent_id'>[];
}

/** The harms a command is searched for. The word tables hold a sentence for each, under "risk_" and the id. */
export const RISK_IDS = [
  'accounts',
  'delete_backups',
  'disable_protection',
  'elevate',
  'git_destroy',
  'hidden_code',
  'install_software',
  'kill_processes',
  'lolbin_download',
  'obfuscated',
  'overwrite_redirect',
  'persistence',
  'pipe_to_shell',
  'power',
  'read_secrets',
  'recursive_delete',
  'registry_system',
  'send_out',
  'wipe_disk',
] as const;
export type RiskId = (typeof RISK_IDS)[number];

export interface Finding {
  id: RiskId;
  /** A danger always asks; a caution only informs the card. */
  severity: 'danger' | 'caution';
  /** The name of the script it was read from; missing for the command line itself. */
  in?: string;
}

/** What is asked, by whom and where. Each kind fills only its own fields. */
export interface PolicyRequest {
  kind: string;
  /** Empty when unknown. */
  agent_id: string;
  /** For the card; the decision doesn't read it. */
  agent_name?: string;
  /** The paths the conversation picked: its folder or private copy, then single files. */
  place?: readonly string[];
  /** The absolute path that is read, written or opened; for a search the folder it starts in. */
  path?: string;
  /** Further files that the action reads. Each is judged, and the strictest verdict counts. */
  sources?: readonly string[];
  /** It replaces a file that is too large for a copy to be kept. */
  no_undo?: true;
  url?: string;
  command?: string;
  /** The working folder of a command or of another AI program. */
  cwd?: string;
  /** Missing when nothing was found. */
  risk?: Finding[];
  /** "program:access" of another AI program, or "server:tool"; without a tool it asks for the list of tools. */
  target?: string;
  access?: 'read' | 'edit' | 'full';
  /** The digest of an MCP server's command line that the owner hasn't confirmed. */
  new_start?: string;
  /** The address to download from lies on this computer or in the network around it. */
  own_network?: true;
  /** The file that `path` names belongs to this app, or to a server or an AI program that it starts. */
  is_started?: true;
  /** Further folders that another AI program is given. */
  dirs?: readonly string[];
  /** The folders of such a job that the agent chose by itself; the others come from the owner or this app. */
  chosen?: readonly string[];
  session_mode?: 'browser' | 'computer';
}

export interface PolicyVerdict {
  decision: Decision;
  /** One plain sentence; of a refusal it is what the agent reads. */
  reason: string;
  /** The mode in force for the asking agent. */
  mode: PermissionMode;
  rule?: PolicyRule;
  protected?: Protection;
  confined?: true;
  risk?: Finding[];
  folder_access?: FolderAccess;
}

/** A standing grant that a card may offer; it holds for the agent that asked. */
export type RememberOption =
  | { id: 'folder'; type: 'folder'; folder: string; access: FolderAccess }
  | {
      id: 'command' | 'beginning' | 'agent' | 'tool' | 'server' | 'site' | 'kind' | 'browser_sessions';
      type: 'rule';
      rule: { effect: 'allow'; kind: string; pattern: string } & Pick<PolicyRule, 'cwd' | 'whole'>;
    };
