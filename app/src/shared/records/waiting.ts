// The types of approvals, requests and questions that wait for the owner, with the fields that the app reads.

export interface PendingApproval {
  id: string;
  agent_id?: string;
  created_at?: string;
  /** A description of the action that needs approval, which isn't always a string. */
  _human?: unknown;
  _context?: {
    agent?: { id?: string; name?: string };
    conversation?: { id?: string };
    conversation_id?: string;
  };
  /** Some records have this field instead of `id`. */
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

/** An agent's request for access to an outside account. */
export interface WaitingRequest extends FromAgent {
  label?: string;
  /** The platform's name of the outside service. */
  target?: string;
  /** Why the agent needs access. The agent writes this, in any language. */
  reason?: string;
  reconnect_required?: boolean;
  created_at?: string;
}

export interface WaitingQuestion extends FromAgent {
  question?: string;
  bottom_line?: string;
  /** The possible answers. Entries that aren't strings are ignored. */
  choices?: unknown[];
  /** Details about the answers. `label` is the text of the answer in `choices`. */
  options?: { label?: string; description?: string; recommended?: boolean }[];
  /**
   * Whether the question comes from a team mission: work that agents do together. The agent that asks
   * (`asking_agent_name`) may then be another one than the conversation's.
   */
  team_mission?: boolean;
  asking_agent_name?: string;
  team_mission_input_request_id?: string;
  requested_at?: string;
}

export interface Attention {
  requests: WaitingRequest[];
  questions: WaitingQuestion[];
}

/** Something that waits for the owner, or an agent's message, from any of the owner's businesses. */
export interface BusinessItem extends FromAgent {
  /** What it is: `approval`, `access` for a request for an account, `question`, or another value. */
  type?: string;
  business_id?: string;
  business_name?: string;
  text?: string;
  /** If the agent waits for an approval: what exactly it wants to do. */
  detail?: string;
  /** When the item was created. */
  at?: string;
}

/** The approval that an item of type `approval` tells of. */
export const approvalOf = (item: BusinessItem): PendingApproval => ({
  id: item.id,
  agent_id: item.agent_id,
  _human: item.text,
  action: item.detail ? { _human: { title: item.text, summary: item.detail } } : undefined,
  _context: { agent: { name: item.agent_name }, conversation: { id: item.conversation_id } },
});
