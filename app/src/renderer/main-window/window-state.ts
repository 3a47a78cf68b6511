// The window's one mutable record. It is never replaced; each feature reads and writes the fields of its slice.
import type { Account, AgentSummary, ManagerRef } from '../../shared/records.ts';

interface AccountState {
  /** Null while signed out. */
  user: Account | null;
}

interface AgentsState {
  /** The open business's agents, its manager left out. */
  agents: AgentSummary[];
  manager: ManagerRef | null;
  /** The open agent; empty when none is. */
  agentId: string;
}

export const state: AccountState & AgentsState = {
  user: null,
  agents: [],
  manager: null,
  agentId: '',
};
