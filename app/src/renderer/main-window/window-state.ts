// The window's one mutable record. It is never replaced; each feature reads and writes the fields of its slice.
import type { RunPlan } from '../../shared/chat-records.ts';
import type { Account, AgentSummary, ManagerRef } from '../../shared/records.ts';
import type { FollowPhase } from '../../shared/run-events.ts';
import { keptFor } from './place/index.ts';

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

/** The run of the open conversation. Anyone reads it; `changeRun` of the run feature writes it. */
export interface RunState {
  /** From the moment a message goes out until its run settles or the send fails. */
  busy: boolean;
  /** Empty until the platform has named the run. */
  runId: string;
  /** The run that settled last. */
  lastRunId: string;
  runPhase: FollowPhase | '';
  /** The run was asked to stop and hasn't ended yet. */
  cancelPending: boolean;
  plan: RunPlan | null;
}

const run = keptFor('conversation', (): RunState => {
  return { busy: false, runId: '', lastRunId: '', runPhase: '', cancelPending: false, plan: null };
});

export const state: AccountState & AgentsState & { readonly run: Readonly<RunState> } = {
  get run() {
    return run();
  },
  user: null,
  agents: [],
  manager: null,
  agentId: '',
};
