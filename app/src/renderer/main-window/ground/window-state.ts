// The window's one mutable record. It is never replaced; each feature reads and writes the fields of its slice.
// A slice ends with the business, agent or conversation it belongs to; which ones are open is `place`'s to say.
import type { Account, AgentSummary, ManagerRef } from '../../../shared/records/basics.ts';
import type { ConversationSummary, RunPlan } from '../../../shared/records/chat.ts';
import type { FollowPhase } from '../../../shared/run-events.ts';
import { keptFor } from './place/index.ts';

/** The agents of the open business. */
interface RosterState {
  /** The platform has answered once. */
  read: boolean;
  /** In the platform's order, the manager left out. */
  agents: AgentSummary[];
  manager: ManagerRef | null;
  /** The sidebar lists only agents with work going on. */
  onlyRunning: boolean;
}

interface OpenAgentState {
  /** Its newest ones, newest first. */
  conversations: ConversationSummary[];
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

const roster = keptFor('business', (): RosterState => {
  return { read: false, agents: [], manager: null, onlyRunning: false };
});
const openAgent = keptFor('agent', (): OpenAgentState => ({ conversations: [] }));
const run = keptFor('conversation', (): RunState => {
  return { busy: false, runId: '', lastRunId: '', runPhase: '', cancelPending: false, plan: null };
});

export const state = {
  /** Null while signed out. */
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
