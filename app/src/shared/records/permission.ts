// The types of the owner's rules for what agents may do on this computer, and of the requests to which the rules apply.

export const MODES = ['ask', 'accept_edits', 'bypass', 'read_only'] as const;
export type PermissionMode = (typeof MODES)[number];

/** For how many hours the owner can let agents work without asking. */
export const BYPASS_HOURS = { short: 1, long: 8 } as const;

export type FolderAccess = 'read' | 'write';
export type Decision = 'allow' | 'ask' | 'deny';

/**
 * Why a place is protected. `app_data`: this app's own profile. `sensitive`: a folder with secrets or a system
 * folder. `logins`: a file with logins. `commands`: a file that programs run or read commands from.
 */
export type Protection = 'app_data' | 'sensitive' | 'logins' | 'commands';

/** Stands for all agents in a field that otherwise contains an agent's id. */
export const EVERY_AGENT = '*';

export interface WorkFolder {
  id: string;
  /** The folder's real path. */
  path: string;
  access: FolderAccess;
  /** An agent's id, or `EVERY_AGENT`. */
  agent_id: string;
  added_at: string;
  /**
   * Set if the folder was added by "always allow" on an approval card. Such a folder doesn't limit agents to their work
   * folders.
   */
  granted?: true;
}

/** Whether agents with this folder must stay inside their work folders: only if the owner added it in the settings. */
export const confines = ({ granted }: WorkFolder) => !granted;

export interface PolicyRule {
  id: string;
  effect: Decision;
  /** A kind of action, or "*" for every kind. */
  kind: string;
  /** What the rule covers, such as a path or a command. If empty, the rule covers every request of its kind. */
  pattern: string;
  /**
   * The real path of the only folder in which the rule allows a command or a job of another AI program. If missing, the
   * rule allows any folder. If empty, it allows jobs whose folders were all chosen by the owner or this app.
   */
  cwd?: string;
  /** Set if the pattern is an exact command line, in which "*" is no wildcard. */
  whole?: true;
  /** An agent's id, or `EVERY_AGENT`. */
  agent_id: string;
  created_at: string;
}

export type NewRule = Pick<PolicyRule, 'effect' | 'kind'> &
  Partial<Pick<PolicyRule, 'pattern' | 'cwd' | 'whole' | 'agent_id'>>;

export interface PermissionPolicy {
  version: number;
  /** The stored mode, which may still be "bypass" after the bypass has ended, so use `effectiveMode`. */
  mode: PermissionMode;
  /** The mode that applies again after a bypass with a time limit. */
  previous_mode: PermissionMode;
  /** When the bypass ends, in milliseconds since 1970; 0 if it has no time limit. */
  bypass_until: number;
  /**
   * When the bypass began and ends, in seconds since the computer was started, so that changing the computer's clock
   * can't extend the bypass. `start` tells which start of the computer is meant.
   */
  bypass_uptime?: [from: number, until: number, start?: number];
  /** Whether agents that have work folders must stay inside them. */
  confine: boolean;
  folders: WorkFolder[];
  rules: PolicyRule[];
  /** Maps the ids of agents that don't use the general `mode` to their own modes. */
  agents: Record<string, { mode: PermissionMode }>;
  /** Digests of the command lines of MCP servers that the owner has approved. */
  known_starts: string[];
}

/** The error code for a policy file that exists but isn't valid. */
export const POLICY_BROKEN = 'policy_broken';

/** The policy as the main window's page gets it. */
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

/** The risks for which commands are checked. The key of each risk's sentence is "risk_" and the risk's id. */
export const RISK_IDS = [
  'accounts',
  'delete_backups',
  'delete_database',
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
  /** The name of the script in which the risk was found. Missing if it is in the command line itself. */
  in?: string;
}

/** An agent's request on which the owner's policy decides. Each kind of action sets only the fields that it needs. */
export interface PolicyRequest {
  kind: string;
  /** Empty if unknown. */
  agent_id: string;
  /** Only for the approval card; no rule depends on it. */
  agent_name?: string;
  /**
   * The paths that the owner picked for the conversation's work: first the folder, then single files. While the
   * conversation works in a private copy of the folder, the copy's path stands in place of the folder's.
   */
  place?: readonly string[];
  /** The absolute path of the file that is read, written or opened; for a search, the path of the folder. */
  path?: string;
  /** Further files that the action reads. Of the decisions about all files, the strictest one counts. */
  sources?: readonly string[];
  /** Set if the action replaces a file that is too large for a backup. */
  no_undo?: true;
  url?: string;
  command?: string;
  /** The working folder of a command or of another AI program. */
  cwd?: string;
  /** Set if the command goes on in the background after its answer, as servers do. No rule depends on it. */
  goes_on?: true;
  /** The risks of the command. Missing if none were found. */
  risk?: Finding[];
  /** "program:access" for another AI program, "server:tool" for an MCP server, "server:" for its list of tools. */
  target?: string;
  access?: 'read' | 'edit' | 'full';
  /** The digest of an MCP server's command line. Set if the owner hasn't approved that command line yet. */
  new_start?: string;
  /** Set if the download comes from this computer or the local network. */
  own_network?: true;
  /** Set if the file at `path` is part of this app, an MCP server or AI program, or if a shell or git includes it. */
  is_started?: true;
  /** Further folders that another AI program gets access to. */
  dirs?: readonly string[];
  /**
   * Folders in which a tool of an MCP server or another AI program will probably work, since its arguments, those of the
   * server or the program's task name them. They get a restore point first. No rule depends on them.
   */
  works_in?: readonly string[];
  /** The folders of another AI program's job that the agent has named. The owner or the app chose its other folders. */
  chosen?: readonly string[];
  session_mode?: 'browser' | 'computer';
}

export interface PolicyVerdict {
  decision: Decision;
  /** The reason for the decision, one sentence. The agent reads it if the request is refused. */
  reason: string;
  /** The mode that applies to the agent at the moment. */
  mode: PermissionMode;
  rule?: PolicyRule;
  protected?: Protection;
  confined?: true;
  risk?: Finding[];
  folder_access?: FolderAccess;
}

/** One of the choices for "always allow" on an approval card. The choice applies only to the agent that asked. */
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
