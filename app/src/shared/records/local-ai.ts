// The types of other AI programs and of MCP servers on this computer, as agents and the settings get them.

export interface LocalAgent {
  id: string;
  name: string;
  /** The program's maker. Empty for a program that the owner added. */
  maker: string;
  good_at: string;
  /** Whether the owner is signed in to the program. Null if the program can't tell. */
  signed_in: boolean | null;
  resumes?: boolean;
  custom?: true;
  /** The command line of a program that the owner added. Shown only to the owner, never sent. */
  command?: string;
}

export interface McpServer {
  name: string;
  /** The program in whose settings the server was found: this app or another one. */
  source: string;
  /** The file name of the program that starts the server. */
  program: string;
}

export interface AiJobRow {
  id: string;
  agent: string;
  agent_name: string;
  cwd: string;
  running: boolean;
  /** In milliseconds since 1970. */
  started_at: number;
  output: string;
}

export interface LocalAiOverview {
  enabled: boolean;
  agents: LocalAgent[];
  servers: McpServer[];
  jobs: AiJobRow[];
}
