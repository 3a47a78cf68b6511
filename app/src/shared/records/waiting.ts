// Approvals, requests and questions on the platform that wait for the owner. Each type has only the fields that we
// read.

export interface PendingApproval {
  id: string;
  agent_id?: string;
  created_at?: string;
  /** A description of what needs approval. Not always a string. */
  _human?: unknown;
  _context?: {
    agent?: { id?: string; name?: string };
    conversation?: { id?: string };
    conversation_id?: string;
  };
  /** Some records have this instead of `id`. */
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
  /** The platform's key for the service. */
  target?: string;
  /** Written by the agent, in any language. */
  reason?: string;
  reconnect_required?: boolean;
  created_at?: string;
}

export interface WaitingQuestion extends FromAgent {
  question?: string;
  bottom_line?: string;
  /** The possible answers. Only strings count. */
  choices?: unknown[];
  /** Details on the answers, matched by label. */
  options?: { label?: string; description?: string; recommended?: boolean }[];
  /** In a team mission the question may come from another agent (`asking_agent_name`) than the conversation's. */
  team_mission?: boolean;
  asking_agent_name?: string;
  team_mission_input_request_id?: string;
  requested_at?: string;
}

export interface Attention {
  requests: WaitingRequest[];
  questions: WaitingQuestion[];
}

/** An open item or an agent's message, from any of the owner's businesses. */
export interface BusinessItem extends FromAgent {
  /** `approval`, `access`, `question` or another. */
  type?: string;
  business_id?: string;
  business_name?: string;
  text?: string;
}
