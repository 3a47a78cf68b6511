// Events of an agent's run, which the platform streams and the window shows.
import type { ConversationMessages, RunPlan } from './records/chat.ts';

/** One event of a run. Unknown fields are passed on unchanged. */
export interface RunEvent {
  /** Identifies the event and is the position to resume a stream from. Some events have none. */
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
  /** The order of the pieces of one streamed message. */
  sequence?: number;
  stream_id?: string;
  plan?: RunPlan;
  message_id?: string;
  next_step?: unknown;
  tool?: string;
  tool_call_id?: string;
  /** An action of the app on this computer. */
  local_step?: { kind?: string; subject?: string };
  duration_ms?: number;
  [more: string]: unknown;
}

/** Events that end a run. */
export const TERMINAL = ['run_completed', 'run_failed', 'run_error', 'run_cancelled'] as const;
/** Events that pause a run until the owner does something. */
export const PAUSED = ['awaiting_approval', 'awaiting_user_input', 'run_pending', 'run_blocked'] as const;
/** Events that get no row in the list of steps: `RunSettled` reports them. */
export const TERMINALISH: ReadonlySet<string> = new Set([...TERMINAL, ...PAUSED]);

/** Events that get a row in the list of steps. All others only change the state. */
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

/** The conversation and the run that an event is about. */
export interface Followed {
  agentId: string;
  conversationId: string;
  runId: string;
}

export type FollowReason =
  'chat' | 'input_reply' | 'approval' | 'continuation' | 'restore' | 'split' | 'follow';

/** The state of the connection to a run. Whether the run has ended is told only by `RunSettled`. */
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

/** A run in an agent's list of runs. */
export interface RunSummary {
  id: string;
  agent_id: string;
  conversation_id?: string;
  status?: string;
  created_at?: string;
}

export type FollowedEvent = Followed & {
  event: RunEvent;
  /** The event was already delivered when the run was followed before. */
  replay?: true;
};

/** The conversation goes on in a new run, `runId`. */
export type RunContinued = Followed & { previousRunId: string };

export type RunPhase = Followed & {
  phase: FollowPhase;
  attempt?: number;
  error?: string;
  type?: string;
  next_run_id?: string;
  previous_run_id?: string;
};

/** The run has ended or paused. Contains the conversation's messages at that moment. */
export type RunSettled = Followed &
  ConversationMessages & {
    kind: 'terminal' | 'paused' | 'lost';
    /** The type of the event that ended or paused the run; empty if none was seen. */
    terminal_type?: string;
    /** The conversation couldn't be read, or following the run has failed. */
    error?: string;
  };
