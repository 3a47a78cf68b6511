// What the platform tells of one agent, of its place among the others, and of the owner's arrangement of them all.
// Each record names the fields we read; more may be there.
import type { Agent } from './basics.ts';

export interface NewAgent {
  name: string;
  role?: string;
  persona?: string;
}

/** Merged over what the platform holds, so only what changed is sent. */
export interface AgentChanges extends Partial<NewAgent>, Pick<Agent, 'status'> {
  capabilities?: Record<string, boolean>;
  tool_overrides?: Record<string, boolean>;
}

/** The platform wants to know more, or proposes an agent. It makes none. */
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
  /** Whom it reports to; empty at the top. */
  manager_agent_id?: string;
  /** Who reports to it. */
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

/** What the owner does in an agent's browser. A click is measured in the pixels of the page's picture. */
export type BrowserInputAction =
  | { type: 'click'; x: number; y: number }
  | { type: 'type'; text: string }
  | { type: 'key'; key: 'Enter' | 'Tab' | 'Escape' | 'Backspace' | 'ArrowUp' | 'ArrowDown' }
  | { type: 'scroll'; direction: 'up' | 'down' };

/** Work that one agent handed to another. */
export interface Delegation {
  id: string;
  parent_agent_id?: string;
  /** The run in which it was handed on, and the one that does it. */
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

/** By agent id; only whether a value is set counts. */
export interface WhatsAppRouting {
  cloud?: Record<string, unknown>;
  routed?: Record<string, unknown>;
}

export interface WhatsAppLink {
  ok?: boolean;
  /** The message reached the owner's phone; else `wa_link` opens the chat. */
  delivered?: boolean;
  wa_link?: string;
  /** The owner has no proved number, or no line is free for this agent. */
  needs?: 'verify' | 'number';
  message?: string;
}
