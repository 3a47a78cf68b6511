// Outside accounts: the services, the connected accounts, agents' requests for access, and sign-ins.

/** A connected account. */
export interface ConnectionInstance {
  id: string;
  provider: string;
  label?: string;
  status?: string;
  /** What the connection may access. The fields depend on the provider. */
  scope?: Record<string, unknown>;
}

export interface CatalogConnector {
  /** A managed app is "composio:" and its slug. */
  provider: string;
  label?: string;
  description?: string;
  category?: string;
  /** Run by the platform or the integration service, not by a token that the owner pastes. */
  managed?: boolean;
  /** Whether it is connected by a sign-in. */
  oauth?: boolean;
  /** Whether a sign-in can be started at the moment. */
  oauth_available?: boolean;
  /** Whether a pasted token can be used instead. */
  token_fallback?: boolean;
  instances: ConnectionInstance[];

  // Only on the platform's own connectors.
  lane?: string;
  composio_slug?: string;
  docs?: string;
  /** A field that the owner must fill in before the sign-in starts. */
  oauth_input?: { field?: string; label?: string; placeholder?: string };
  token_hint?: string;
  connect_fields?: Record<string, { label?: string; placeholder?: string; default?: string; hint?: string }>;
}

export interface ConnectionCatalog {
  connectors: CatalogConnector[];
  /** Whether a part of the catalogue couldn't be loaded. */
  incomplete: boolean;
}

export interface McpRequest {
  url: string;
  label?: string;
  /** Sent to the platform and not stored here. */
  token?: string;
}

export interface McpConnected {
  instance: ConnectionInstance;
  tool_count?: number;
}

export interface InstanceGrants {
  agent_ids?: string[];
  /** After a change: the agents for which the connection's capability is switched on. */
  capability_enabled_for?: string[];
}

/** An agent's request for an outside account, without which it can't go on. */
export interface ActionRequestView {
  id: string;
  /** The agent that asked and gets the answer. The conversation may belong to another agent. */
  agent_id: string;
  agent_name: string;
  conversation_id: string;
  run_id: string;
  kind: string;
  /** The provider. */
  target: string;
  label: string;
  reason: string;
  /** `needs_grant`, `needs_reconnect`, `needs_connect` or another. */
  state: string;
  status: string;
  /** The account that the platform suggests. */
  instance_id: string;
  /** Connected accounts that the owner only has to share with the agent. */
  available_instances: { id: string; label: string; provider: string }[];
  connect_url: string;
  reconnect_required: boolean;
  created_at: string;
  extra: Record<string, unknown>;
}

/** The answer to a grant or a dismissal. `continuation` tells whether the agent goes on by itself. */
export interface RequestDecided {
  continuation?: { queued?: boolean; followup?: boolean; run_id?: string };
}

export interface OAuthStart {
  provider: string;
  /** The owner's answer to the connector's `oauth_input`. */
  input?: string;
  requestId?: string;
  agentId?: string;
  conversationId?: string;
}

/** One sign-in at an outside service. Several may run for the same provider. */
export interface OAuthAttempt {
  attempt_id: string;
  provider: string;
  /** The access request that this sign-in is for. Empty without one, like its agent and conversation. */
  request_id: string;
  agent_id: string;
  conversation_id: string;
  /** All but the first two are final. */
  status: 'opening' | 'waiting' | 'open_failed' | 'connected' | 'timeout' | 'cancelled';
  /** The id of the new connection; empty for a provider that has only one connection. */
  instance_id: string;
  label: string;
  /** Why the browser couldn't be opened. */
  error: string;
  /** Epoch milliseconds, like `deadline`. */
  started_at: number;
  deadline: number;
  /** Why the last check couldn't read the accounts. */
  check_error?: string;
}

/** No attempt with this id is known, or it was forgotten. */
export interface UnknownAttempt {
  status: 'unknown';
}

/** An entry of the secret library. The platform never sends its value. */
export interface CloudSecret {
  id: string;
  name: string;
  agent_ids?: string[];
}
