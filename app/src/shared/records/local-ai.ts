// Other AI programs and MCP servers on this computer, for agents and the settings.

export interface LocalAgent {
  id: string;
  name: string;
  /** Empty for a program that the owner added. */
  maker: string;
  good_at: string;
  /** Null when the program can't tell. */
  signed_in: boolean | null;
  resumes?: boolean;
  custom?: true;
  /** The command line of a program that the owner added. Only shown to the owner, never sent to the platform. */
  command?: string;
}

export interface McpServer {
  name: string;
  /** The app in whose settings it was found. */
  source: string;
  /** The file name of its command. */
  program: string;
}

export interface AiJobRow {
  id: string;
  agent: string;
  agent_name: string;
  cwd: string;
  running: boolean;
  /** Milliseconds since the epoch. */
  started_at: number;
  output: string;
}

export interface LocalAiOverview {
  enabled: boolean;
  agents: LocalAgent[];
  servers: McpServer[];
  jobs: AiJobRow[];
}
