// What waits for the owner on the platform. Each record names the fields we read; more may be there.

export interface PendingApproval {
  id: string;
  agent_id?: string;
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
  target?: string;
}

export interface WaitingQuestion extends FromAgent {
  question?: string;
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
