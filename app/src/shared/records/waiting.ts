// What waits for the owner on the platform. Each record names the fields we read; more may be there.

export interface PendingApproval {
  id: string;
  agent_id?: string;
  created_at?: string;
  /** What is to be approved, in words; not always a text. */
  _human?: unknown;
  _context?: {
    agent?: { id?: string; name?: string };
    conversation?: { id?: string };
    conversation_id?: string;
  };
  /** In the place of `id`, in some records. */
  approval_id?: string;
  conversation_id?: string;
  tool?: string;
  action?: {
    tool?: string;
    description?: string;
    _human?: { title?: string; summary?: string };
    _approval_context?: { conversation_id?: string };
  };
  metadata?: { tool?: string; approval_preview?: unknown };
}

interface FromAgent {
  id: string;
  agent_id?: string;
  agent_name?: string;
  conversation_id?: string;
}

/** An agent needs access to an outside account. */
export interface WaitingRequest extends FromAgent {
  label?: string;
  /** The service, as the platform names it. */
  target?: string;
  /** The agent's own words, in any language. */
  reason?: string;
  reconnect_required?: boolean;
  created_at?: string;
}

export interface WaitingQuestion extends FromAgent {
  question?: string;
  bottom_line?: string;
  /** The answers; only texts count. */
  choices?: unknown[];
  /** More about the answers of the same label. */
  options?: { label?: string; description?: string; recommended?: boolean }[];
  /** In a team mission another agent may ask through the one whose conversation it is. */
  team_mission?: boolean;
  asking_agent_name?: string;
  team_mission_input_request_id?: string;
  requested_at?: string;
}

export interface Attention {
  requests: WaitingRequest[];
  questions: WaitingQuestion[];
}

/** Something that waits, or that an agent said, in any business of the owner. */
export interface BusinessItem extends FromAgent {
  /** `approval`, `access`, `question` or another. */
  type?: string;
  business_id?: string;
  business_name?: string;
  text?: string;
}
