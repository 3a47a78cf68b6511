// What the platform holds of a conversation. Each record names the fields we read; more may be there.

export interface ChatMessage {
  /** Missing on rows that only this window knows. */
  id?: string | number;
  /** `user` is the owner; everybody else is the agent. */
  role: string;
  content: string;
  status?: string;
  run_id?: string;
  created_at?: string;
  delivery_acceptance?: { state?: string; task_id?: string };
  execution_routing?: unknown;
  metadata?: {
    /** A note written while working, not the answer of its turn. */
    not_completion?: boolean;
    /** How the platform closed the turn. */
    next_step?: unknown;
    /** `joined` on words that reached an agent already at work. */
    lane_input?: string;
    [more: string]: unknown;
  };
}

export interface RunPlan {
  title?: string;
  steps: { title?: string; name?: string; status?: string }[];
}

/** The newest 120 messages, oldest first, with what still goes on. */
export interface ConversationMessages {
  messages?: ChatMessage[];
  execution_plan?: RunPlan;
  /** Only while a run lives. */
  active_run?: { id?: string };
}

export interface MessagePage {
  messages: ChatMessage[];
  has_more: boolean;
  /** An older platform has no earlier pages. */
  unsupported?: true;
}

export interface ConversationSummary {
  id: string;
  title?: string;
  pinned?: boolean;
  group?: string;
  live_state?: string;
  unread?: boolean;
  channel?: string;
  updated_at?: string;
  created_at?: string;
  archived?: boolean;
}
