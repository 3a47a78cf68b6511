// The types of records about outside services: connected accounts, agents' requests for access, and sign-ins.

/** An outside account that the owner has connected. */
export interface ConnectionInstance {
  id: string;
  provider: string;
  label?: string;
  status?: string;
  /** What agents may access by this connection. The fields depend on the provider. */
  scope?: Record<string, unknown>;
}

export interface CatalogConnector {
  /**
   * The provider's name. For a provider that the platform reaches through an integration service, "composio:" and the
   * provider's short name there.
   */
  provider: string;
  label?: string;
  description?: string;
  category?: string;
  /** True if the platform or the integration service runs the connection, so that the owner never pastes a token. */
  managed?: boolean;
  /** Whether the owner connects this service by signing in to it. */
  oauth?: boolean;
  /** Whether a sign-in to this service can be started at the moment. */
  oauth_available?: boolean;
  /** Whether the owner can paste a token instead of signing in. */
  token_fallback?: boolean;
  instances: ConnectionInstance[];

  // the fields below are set only for connectors in the platform's own list. If the integration service runs such a
  // connector all the same, `lane` is "composio".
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
  /** The server's token, which is sent to the platform and not stored on this computer. */
  token?: string;
}

export interface McpConnected {
  instance: ConnectionInstance;
  tool_count?: number;
}

export interface InstanceGrants {
  agent_ids?: string[];
  /** Only in the answer to a change: the agents that can already use the account. Others in `agent_ids` can't yet. */
  capability_enabled_for?: string[];
}

/** An agent's request for access to an outside account. The agent can't continue without it. */
export interface ActionRequestView {
  id: string;
  /** The agent that asked and that gets the answer. The conversation may belong to another agent. */
  agent_id: string;
  agent_name: string;
  conversation_id: string;
  run_id: string;
  kind: string;
  /** The name of the provider. */
  target: string;
  label: string;
  reason: string;
  /** What the owner has to do: `needs_grant`, `needs_reconnect`, `needs_connect` or another value. */
  state: string;
  status: string;
  /** The id of the connected account that the platform suggests for this request. */
  instance_id: string;
  /** Accounts that are already connected, so that the owner only has to share one with the agent. */
  available_instances: { id: string; label: string; provider: string }[];
  connect_url: string;
  reconnect_required: boolean;
  created_at: string;
  extra: Record<string, unknown>;
}

/**
 * The answer after the owner has granted or dismissed a request. `continuation` is set if the agent goes on by itself.
 */
export interface RequestDecided {
  continuation?: { queued?: boolean; followup?: boolean; run_id?: string };
}

export interface OAuthStart {
  provider: string;
  /** The text that the owner has entered in the connector's field `oauth_input`. */
  input?: string;
  requestId?: string;
  agentId?: string;
  conversationId?: string;
}

/** One sign-in at an outside service. Several may run for the same provider. */
export interface OAuthAttempt {
  attempt_id: string;
  provider: string;
  /** The access request for which the owner signs in. Without one, its agent and conversation are empty too. */
  request_id: string;
  agent_id: string;
  conversation_id: string;
  /** "opening" and "waiting" are followed by another status; all others are final. */
  status: 'opening' | 'waiting' | 'open_failed' | 'connected' | 'timeout' | 'cancelled';
  /** The id of the new connection. Empty for a provider that can have only one connection. */
  instance_id: string;
  label: string;
  /** Why the browser couldn't be opened. */
  error: string;
  /** In milliseconds since 1970, like `deadline`. */
  started_at: number;
  deadline: number;
  /** Why the app couldn't read the owner's connected accounts when it last checked the sign-in. */
  check_error?: string;
}

/** The app has no sign-in with this id, or no longer has it. */
export interface UnknownAttempt {
  status: 'unknown';
}

/** An entry of the secret library, without the secret itself, since the platform never sends that. */
export interface CloudSecret {
  id: string;
  name: string;
  agent_ids?: string[];
}
