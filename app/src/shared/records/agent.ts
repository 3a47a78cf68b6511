// The types of what the app sends to the platform and reads from it about agents, teams and conversation groups.
import type { Agent } from './basics.ts';

export interface NewAgent {
  name: string;
  role?: string;
  persona?: string;
}

/** The changed fields of an agent. The platform keeps all other fields. */
export interface AgentChanges extends Partial<NewAgent>, Pick<Agent, 'status'> {
  capabilities?: Record<string, boolean>;
  tool_overrides?: Record<string, boolean>;
}

/** The platform's answer to the owner's description of a new agent: further questions, or the agent as proposed. */
export type AgentProposal =
  | { mode: 'questions'; questions?: string[] }
  | { mode: 'ready'; agent?: Partial<NewAgent> & { description?: string } };

/** The addresses and channels by which an agent can be reached. */
export interface AgentIdentity {
  agent?: Agent;
  email?: { address?: string; aliases?: string[] };
  channels?: { key: string; label?: string; connected?: boolean; detail?: string; note?: string }[];
}

export interface AgentTeam {
  /** The agent that this one reports to. Empty for the highest one. */
  manager_agent_id?: string;
  /** The agents that report to this one. */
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
  /** Whether each tool is on. A tool that is missing here is on. */
  tool_states?: Record<string, boolean>;
}

export type Depth = 'fast' | 'normal' | 'deep';

export interface ModelChoice {
  /** The model in use. `source` is "owner_choice" unless the model is the platform's default. */
  current?: { source?: string; model?: string; name?: string };
  models?: { model: string; name?: string; note?: string; provider?: string }[];
  depth?: Depth;
}

/** The keys that the owner can press in the browser that an agent uses. */
export const PAGE_KEYS = ['Enter', 'Tab', 'Escape', 'Backspace', 'ArrowUp', 'ArrowDown'] as const;

/** The owner's input in the browser that an agent uses. `x` and `y` are pixels of the page's picture. */
export type BrowserInputAction =
  | { type: 'click'; x: number; y: number }
  | { type: 'type'; text: string }
  | { type: 'key'; key: (typeof PAGE_KEYS)[number] }
  | { type: 'scroll'; direction: 'up' | 'down' };

/** Work that one agent gave to another. */
export interface Delegation {
  id: string;
  parent_agent_id?: string;
  /** The run that gave the work away. `run_id` is the run that does the work. */
  parent_run_id?: string;
  run_id?: string;
  created_at?: string;
  delegate_agent_id?: string;
  /** The id of a helper that exists only within a run. Then `delegate_agent_id` is missing. */
  run_agent_id?: string;
  delegate_name?: string;
  delegate_archived?: boolean;
  goal?: string;
  /** The state of the work: `working`, `waiting`, `failed`, `done`, `cancelled` or another one. */
  live_state?: string;
  conversation_id?: string;
  finished_at?: string;
  updated_at?: string;
}

export interface ConversationGroup {
  id: string;
  name: string;
}

/** Tells which agents can be reached on WhatsApp: those whose id has a truthy value in `cloud` or `routed`. */
export interface WhatsAppRouting {
  cloud?: Record<string, unknown>;
  routed?: Record<string, unknown>;
}

export interface WhatsAppLink {
  ok?: boolean;
  /**
   * Whether the WhatsApp message that continues the conversation was delivered to the owner's phone. If not, the owner
   * can open the chat by `wa_link`.
   */
  delivered?: boolean;
  wa_link?: string;
  /** "verify": the owner's phone number isn't verified. "number": no phone line is free for this agent. */
  needs?: 'verify' | 'number';
  message?: string;
}
