// Outside accounts: what can be connected, what is, agents' requests for them, and the sign-ins that connect them.

/** A saved account as the platform lists it; more fields may be there. */
export interface ConnectionInstance {
  id: string;
  provider: string;
  label?: string;
  status?: string;
  /** What it covers; each provider has its own fields. */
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
  /** Connects by a sign-in. */
  oauth?: boolean;
  /** A sign-in can be started now. */
  oauth_available?: boolean;
  /** A pasted token may be used instead. */
  token_fallback?: boolean;
  instances: ConnectionInstance[];

  // Only on the platform's own connectors.
  lane?: string;
  composio_slug?: string;
  docs?: string;
  /** What the owner is asked before the sign-in starts. */
  oauth_input?: { field?: string; label?: string; placeholder?: string };
  token_hint?: string;
  connect_fields?: Record<string, { label?: string; placeholder?: string; default?: string; hint?: string }>;
}

export interface ConnectionCatalog {
  connectors: CatalogConnector[];
  /** At least one of its sources could not be read. */
  incomplete: boolean;
}

export interface McpRequest {
  url: string;
  label?: string;
  /** Handed to the platform and kept nowhere here. */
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

/** An agent needs an outside account before it can go on. */
export interface ActionRequestView {
  id: string;
  /** The agent that asked, to which the answer goes. The conversation may be another agent's. */
  agent_id: string;
  agent_name: string;
  conversation_id: string;
  run_id: string;
  kind: string;
  /** The provider. */
  target: string;
  label: string;
  reason: string;
  /** `needs_grant`, `needs_reconnect`, `needs_connect`, or whatever else the platform says. */
  state: string;
  status: string;
  /** An account that the platform proposes. */
  instance_id: string;
  /** The owner's accounts that only have to be shared. */
  available_instances: { id: string; label: string; provider: string }[];
  connect_url: string;
  reconnect_required: boolean;
  created_at: string;
  extra: Record<string, unknown>;
}

/** The answer to a grant or a dismissal: whether the agent goes on by itself. */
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

/** One sign-in at an outside service. Several may run for the same provider: only `attempt_id` tells them apart. */
export interface OAuthAttempt {
  attempt_id: string;
  provider: string;
  /** The access request that it serves, with its agent and conversation; empty without one. */
  request_id: string;
  agent_id: string;
  conversation_id: string;
  /** All but the first two are final. */
  status: 'opening' | 'waiting' | 'open_failed' | 'connected' | 'timeout' | 'cancelled';
  /** The new account; empty for a provider that is connected for the whole account. */
  instance_id: string;
  label: string;
  /** Why the browser did not open. */
  error: string;
  /** Epoch milliseconds, like `deadline`. */
  started_at: number;
  deadline: number;
  /** Only in the answer to a check that could not read the accounts. */
  check_error?: string;
}

/** The attempt was never held, or is forgotten. */
export interface UnknownAttempt {
  status: 'unknown';
}

/** An entry of the secret library. Its value never comes back. */
export interface CloudSecret {
  id: string;
  name: string;
  agent_ids?: string[];
}
