// The platform's records about agents, their teams and conversation groups. Each type has only the fields that we read.
import type { Agent } from './basics.ts';

export interface NewAgent {
  name: string;
  role?: string;
  persona?: string;
}

/** Only the changed fields: the platform merges them into the agent. */
export interface AgentChanges extends Partial<NewAgent>, Pick<Agent, 'status'> {
  capabilities?: Record<string, boolean>;
  tool_overrides?: Record<string, boolean>;
}

/** The platform asks questions or proposes an agent. It doesn't create it. */
export type AgentProposal =
  | { mode: 'questions'; questions?: string[] }
  | { mode: 'ready'; agent?: Partial<NewAgent> & { description?: string } };

/** Where an agent can be reached. */
export interface AgentIdentity {
  agent?: Agent;
  email?: { address?: string; aliases?: string[] };
  channels?: { key: string; label?: string; connected?: boolean; detail?: string; note?: string }[];
}

export interface AgentTeam {
  /** The agent it reports to; empty at the top. */
  manager_agent_id?: string;
  /** The agents that report to it. */
  team?: Agent[];
  all_agents?: Agent[];
}

export interface AgentCapabilities {
  capabilities?: {
    key: string;
    label_en?: string;
    label_he?: string;
    desc_en?: string;
    desc_he?: string;
    risk?: string;
    tools?: string[];
    tool_labels?: Record<string, string>;
  }[];
  enabled?: Record<string, boolean>;
  /** A tool that is missing here is on. */
  tool_states?: Record<string, boolean>;
}

export type Depth = 'fast' | 'normal' | 'deep';

export interface ModelChoice {
  /** `source` is "owner_choice" unless it is the platform's default. */
  current?: { source?: string; model?: string; name?: string };
  models?: { model: string; name?: string; note?: string; provider?: string }[];
  depth?: Depth;
}

/** The owner's input in an agent's browser. `x` and `y` are pixels of the page's picture. */
export type BrowserInputAction =
  | { type: 'click'; x: number; y: number }
  | { type: 'type'; text: string }
  | { type: 'key'; key: 'Enter' | 'Tab' | 'Escape' | 'Backspace' | 'ArrowUp' | 'ArrowDown' }
  | { type: 'scroll'; direction: 'up' | 'down' };

/** Work that one agent handed to another. */
export interface Delegation {
  id: string;
  parent_agent_id?: string;
  /** The run that has delegated the work. `run_id` is the run that does it. */
  parent_run_id?: string;
  run_id?: string;
  created_at?: string;
  delegate_agent_id?: string;
  /** In place of `delegate_agent_id` for a helper that lives only inside a run. */
  run_agent_id?: string;
  delegate_name?: string;
  delegate_archived?: boolean;
  goal?: string;
  /** `working`, `waiting`, `failed`, `done`, `cancelled` or another. */
  live_state?: string;
  conversation_id?: string;
  finished_at?: string;
  updated_at?: string;
}

export interface ConversationGroup {
  id: string;
  name: string;
}

/** Keys are agent ids. An agent is routed if its value is truthy. */
export interface WhatsAppRouting {
  cloud?: Record<string, unknown>;
  routed?: Record<string, unknown>;
}

export interface WhatsAppLink {
  ok?: boolean;
  /** Whether the message was delivered to the owner's phone. If not, `wa_link` opens the chat. */
  delivered?: boolean;
  wa_link?: string;
  /** "verify": the owner's phone number isn't verified. "number": no phone line is free for this agent. */
  needs?: 'verify' | 'number';
  message?: string;
}
