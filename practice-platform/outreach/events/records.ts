// A connection to another system, and the events it has sent.

interface Step {
  id: string;
  action: string;
  args: Record<string, unknown>;
}

export interface Config {
  event_key_paths: string[];
  conditions: { path: string; equals: unknown }[];
  steps: Step[];
}

export interface ReceivedEvent {
  id: string;
  status: string;
  created_at: string;
  error: string;
  results: object[];
  key: string;
  payload: Record<string, unknown>;
}

export interface EventConnection {
  id: string;
  name: string;
  status: 'draft' | 'active' | 'paused';
  revision: number;
  config: Config;
  /** Digest of the connection's secret. The secret itself isn't stored. */
  digest: string;
  events: ReceivedEvent[];
}
