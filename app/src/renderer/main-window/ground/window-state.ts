// The window's one shared record, which is never replaced. Each feature reads and writes its own fields. Fields about a
// business, an agent or a conversation are empty again when another one is opened. `place` says which ones are open.
import type { Account, AgentSummary, ManagerRef } from '../../../shared/records/basics.ts';
import type { ConversationSummary, RunPlan } from '../../../shared/records/chat.ts';
import type { FollowPhase } from '../../../shared/run-events.ts';
import { stateOfVisit } from './place/index.ts';

/** The agents of the open business. */
interface RosterState {
  /** True once the platform has answered. */
  read: boolean;
  /** The agents in the platform's order, without the manager. */
  agents: AgentSummary[];
  manager: ManagerRef | null;
  /** True if the sidebar lists only agents that are working. */
  onlyRunning: boolean;
}

interface OpenAgentState {
  /** The agent's newest conversations, newest first. */
  conversations: ConversationSummary[];
}

/** The run of the open conversation. Only `changeRun` of the run feature may change it. */
export interface RunState {
  /** True from the moment a message is sent until its run settles or sending fails. */
  busy: boolean;
  /** The run's id; empty until the platform has named the run. */
  runId: string;
  /** The id of the run that has ended or paused last. */
  lastRunId: string;
  runPhase: FollowPhase | '';
  /** True if the run was asked to stop and hasn't ended yet. */
  cancelPending: boolean;
  plan: RunPlan | null;
}

const roster = stateOfVisit('business', (): RosterState => {
  return { read: false, agents: [], manager: null, onlyRunning: false };
});
const openAgent = stateOfVisit('agent', (): OpenAgentState => ({ conversations: [] }));
const run = stateOfVisit('conversation', (): RunState => {
  return { busy: false, runId: '', lastRunId: '', runPhase: '', cancelPending: false, plan: null };
});

export const state = {
  /** The signed-in account; null while signed out. */
  user: null as Account | null,
  get roster() {
    return roster();
  },
  get openAgent() {
    return openAgent();
  },
  get run(): Readonly<RunState> {
    return run();
  },
};
