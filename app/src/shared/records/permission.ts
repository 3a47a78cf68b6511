// The owner's rules for what agents may do on this computer, and the requests that they decide.

export const MODES = ['ask', 'accept_edits', 'bypass', 'read_only'] as const;
export type PermissionMode = (typeof MODES)[number];

/** For how long the owner can let agents work without asking. */
export const BYPASS_HOURS = { short: 1, long: 8 } as const;

export type FolderAccess = 'read' | 'write';
export type Decision = 'allow' | 'ask' | 'deny';

/**
 * Why a place is protected: this app's own profile; a folder with secrets or of the system; a file with logins; a file
 * that some program runs or reads commands from.
 */
export type Protection = 'app_data' | 'sensitive' | 'logins' | 'commands';

/** Stands for all agents where an agent's id is expected. */
export const EVERY_AGENT = '*';

export interface WorkFolder {
  id: string;
  /** The real path. */
  path: string;
  access: FolderAccess;
  /** An agent's id, or `EVERY_AGENT`. */
  agent_id: string;
  added_at: string;
  /** Added by "always allow" on a card. Such a folder never confines agents to it. */
  granted?: true;
}

/** Whether the folder can confine agents to it. Only folders that the owner added in the settings do. */
export const confines = ({ granted }: WorkFolder) => !granted;

export interface PolicyRule {
  id: string;
  effect: Decision;
  /** A kind of action; "*" is every kind. */
  kind: string;
  /** Empty for every request of the kind. */
  pattern: string;
  /**
   * The real path of the only working folder in which the rule allows a command or a job of another AI program. Missing
   * if it holds everywhere. Empty if it holds for jobs whose folders the owner or this app has chosen.
   */
  cwd?: string;
  /** The pattern is an exact command line, without wildcards. */
  whole?: true;
  /** An agent's id, or `EVERY_AGENT`. */
  agent_id: string;
  created_at: string;
}

export type NewRule = Pick<PolicyRule, 'effect' | 'kind'> &
  Partial<Pick<PolicyRule, 'pattern' | 'cwd' | 'whole' | 'agent_id'>>;

export interface PermissionPolicy {
  version: number;
  /** The stored mode. May still be "bypass" after the bypass has ended, so use the effective mode. */
  mode: PermissionMode;
  /** The mode after a bypass with a time limit. */
  previous_mode: PermissionMode;
  /** Epoch milliseconds; 0 for no limit. */
  bypass_until: number;
  /**
   * The time limit of a bypass in seconds since the computer's start, since its clock can be changed. `start`
   * identifies that start.
   */
  bypass_uptime?: [from: number, until: number, start?: number];
  /** Whether agents that have work folders must stay inside them. */
  confine: boolean;
  folders: WorkFolder[];
  rules: PolicyRule[];
  /** By agent id: a mode used instead of `mode`. */
  agents: Record<string, { mode: PermissionMode }>;
  /** Digests of the command lines of MCP servers that the owner has approved. */
  known_starts: string[];
}

/** The error code when the policy's file exists but can't be understood. */
export const POLICY_BROKEN = 'policy_broken';

/** The policy as the main window gets it. */
export interface PolicyView extends PermissionPolicy {
  effective_mode: PermissionMode;
  modes: PermissionMode[];
}

/** The part of the policy that the platform and the agents may know. */
export interface PublicPolicy {
  mode: PermissionMode;
  bypass_until: number;
  confined_to_work_folders: boolean;
  work_folders: Pick<WorkFolder, 'path' | 'access' | 'agent_id'>[];
}

/** Risks that commands are checked for. The sentence for each has the key "risk_" and its id. */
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
  /** A danger always needs an approval. A caution is only shown on the card. */
  severity: 'danger' | 'caution';
  /** The name of the script that contains it; missing for the command line itself. */
  in?: string;
}

/** An agent's request, to be decided by the policy. Each kind of action sets only its own fields. */
export interface PolicyRequest {
  kind: string;
  /** Empty when unknown. */
  agent_id: string;
  /** Only shown on the card. */
  agent_name?: string;
  /** The conversation's work place: its folder or private copy, then single files. */
  place?: readonly string[];
  /** The absolute path to read, write or open; for a search its folder. */
  path?: string;
  /** Further files that the action reads. The strictest decision for any of them counts. */
  sources?: readonly string[];
  /** The action replaces a file that is too large for a backup. */
  no_undo?: true;
  url?: string;
  command?: string;
  /** The working folder of a command or of another AI program. */
  cwd?: string;
  /** Missing when nothing was found. */
  risk?: Finding[];
  /** "program:access" of another AI program, or "server:tool" of an MCP server; "server:" asks for its list of tools. */
  target?: string;
  access?: 'read' | 'edit' | 'full';
  /** The digest of an MCP server's command line that the owner hasn't approved yet. */
  new_start?: string;
  /** The download's address lies on this computer or in the local network. */
  own_network?: true;
  /** The file that `path` names belongs to this app, or to a server or an AI program that it starts. */
  is_started?: true;
  /** Further folders that another AI program is given. */
  dirs?: readonly string[];
  /** Those of the job's folders that the agent has chosen; the owner or this app chose the others. */
  chosen?: readonly string[];
  session_mode?: 'browser' | 'computer';
}

export interface PolicyVerdict {
  decision: Decision;
  /** One sentence. The agent reads it when the request is refused. */
  reason: string;
  /** The mode in force for the asking agent. */
  mode: PermissionMode;
  rule?: PolicyRule;
  protected?: Protection;
  confined?: true;
  risk?: Finding[];
  folder_access?: FolderAccess;
}

/** A choice for "always allow" on a card. It holds for the agent that asked. */
export type RememberOption =
  | { id: 'folder'; type: 'folder'; folder: string; access: FolderAccess }
  | {
      id:
        | 'command'
        | 'beginning'
        | 'agent'
        | 'tool'
        | 'server'
        | 'site'
        | 'local_pages'
        | 'browser_sessions'
        | 'kind';
      type: 'rule';
      rule: { effect: 'allow'; kind: string; pattern: string } & Pick<PolicyRule, 'cwd' | 'whole'>;
    };
