// The steps of an agent's run, as the platform streams them and the window shows them.
import type { ConversationMessages, RunPlan } from './records/chat.ts';

/** One event of a run. More fields may be there; they are passed on as they came. */
export interface RunEvent {
  /** The event's identity and the place from which a stream is resumed; some events have none. */
  id?: string | number;
  run_id?: string;
  event_type: string;
  message?: string;
  title?: string;
  tool?: string;
  created_at?: string;
  metadata?: RunEventDetails;
}

export interface RunEventDetails {
  /** Orders the pieces of one streamed message. */
  sequence?: number;
  stream_id?: string;
  plan?: RunPlan;
  message_id?: string;
  next_step?: unknown;
  tool?: string;
  tool_call_id?: string;
  /** What the app itself did here for the agent. */
  local_step?: { kind?: string; subject?: string };
  duration_ms?: number;
  [more: string]: unknown;
}

/** The run has ended. */
export const TERMINAL = ['run_completed', 'run_failed', 'run_error', 'run_cancelled'] as const;
/** The run waits on the owner. */
export const PAUSED = ['awaiting_approval', 'awaiting_user_input', 'run_pending', 'run_blocked'] as const;
/** What ends or pauses a run draws no row: the settle tells it. */
export const TERMINALISH: ReadonlySet<string> = new Set([...TERMINAL, ...PAUSED]);

/** The types that become a row of work; all others are state. */
export const KEEP_EV: ReadonlySet<string> = new Set([
  'tool_completed',
  'tool_started',
  'tool_error',
  'approval_requested',
  'tool_needs_connection',
  'agent_goal_started',
  'agent_goal_completed',
  'agent_flow_step_assigned',
  'agent_flow_checkpoint_saved',
  'agent_flow_step_rerouted',
  'agent_flow_step_blocked',
  'agent_flow_completed',
  'delegation_started',
  'delegation_completed',
  'delegation_error',
  'computer_step',
  'browser_step',
  'skill_workflow_planned',
  'user_input_requested',
  'user_input_received',
]);

/** Names the conversation and the run that a message from the follower is about. */
export interface Followed {
  agentId: string;
  conversationId: string;
  runId: string;
}

export type FollowReason =
  'chat' | 'input_reply' | 'approval' | 'continuation' | 'restore' | 'split' | 'follow';

/** None of these says that a run has ended: only a settle does. */
export type FollowPhase =
  'connecting' | 'streaming' | 'reconnecting' | 'waiting' | 'terminal' | 'continuing' | 'lost';

export interface FollowView {
  key: string;
  agent_id: string;
  conversation_id: string;
  run_id: string;
  phase: FollowPhase;
  attempt: number;
  cursor: string;
  events: number;
  started_at: number;
  last_event_at: number;
  reason: string;
}

/** A run as an agent's list of runs names it. */
export interface RunSummary {
  id: string;
  agent_id: string;
  conversation_id?: string;
  status?: string;
  created_at?: string;
}

export type FollowedEvent = Followed & {
  event: RunEvent;
  /** An earlier follow of this run delivered the event already. */
  replay?: true;
};

/** The conversation's run is now `runId`. */
export type RunContinued = Followed & { previousRunId: string };

export type RunPhase = Followed & {
  phase: FollowPhase;
  attempt?: number;
  error?: string;
  type?: string;
  next_run_id?: string;
  previous_run_id?: string;
};

/** How a follow ended, with the conversation as the platform holds it at that moment. */
export type RunSettled = Followed &
  ConversationMessages & {
    kind: 'terminal' | 'paused' | 'lost';
    /** The event that ended or paused the run; empty when none was seen. */
    terminal_type?: string;
    /** The conversation could not be read, or the follower gave up. */
    error?: string;
  };
