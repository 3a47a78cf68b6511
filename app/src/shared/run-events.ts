// The types of the events of an agent's run. The platform streams them and the window shows them.
import type { ConversationMessages, RunPlan } from './records/chat.ts';
import type { PendingApproval } from './records/waiting.ts';

/** One event of a run. Fields that aren't listed here are passed on unchanged. */
export interface RunEvent {
  /** The event's id. A broken stream can be continued after the event with this id. Some events have no id. */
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
  /** The position of this piece in a message that is streamed in pieces. */
  sequence?: number;
  stream_id?: string;
  plan?: RunPlan;
  message_id?: string;
  next_step?: unknown;
  tool?: string;
  tool_call_id?: string;
  /** Set if the event is about an action of the app on this computer. */
  local_step?: { kind?: string; subject?: string };
  duration_ms?: number;
  [more: string]: unknown;
}

/** The approval that an `approval_requested` event asks for, as far as the event tells. */
export function approvalIn({ metadata, tool }: RunEvent): PendingApproval {
  const id = String(metadata?.['approval_id'] ?? '');
  return { id, tool, metadata: { tool: metadata?.tool, approval_preview: metadata?.['approval_preview'] } };
}

/** The types of events that end a run. */
export const TERMINAL = ['run_completed', 'run_failed', 'run_error', 'run_cancelled'] as const;
/** The types of events that pause a run until the owner does something. */
export const PAUSED = ['awaiting_approval', 'awaiting_user_input', 'run_pending', 'run_blocked'] as const;
/** The types of events that aren't shown in the list of steps, since `RunSettled` reports them. */
export const TERMINALISH: ReadonlySet<string> = new Set([...TERMINAL, ...PAUSED]);

/** The types of events that are shown in the list of steps. All other events only change the state of the run. */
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

/** The conversation and the run to which an event belongs. */
export interface Followed {
  agentId: string;
  conversationId: string;
  runId: string;
}

export type FollowReason =
  'chat' | 'input_reply' | 'approval' | 'continuation' | 'restore' | 'split' | 'follow';

/** The state of the connection to a run. Only `RunSettled` tells whether the run has ended. */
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

/** A run as it appears in an agent's list of runs. */
export interface RunSummary {
  id: string;
  agent_id: string;
  conversation_id?: string;
  status?: string;
  created_at?: string;
}

export type FollowedEvent = Followed & {
  event: RunEvent;
  /** Set if the page has already got this event, when the run was followed before. */
  replay?: true;
};

/** The conversation continues in a new run, whose id is `runId`. */
export type RunContinued = Followed & { previousRunId: string };

export type RunPhase = Followed & {
  phase: FollowPhase;
  attempt?: number;
  error?: string;
  type?: string;
  next_run_id?: string;
  previous_run_id?: string;
};

/** A run has ended or paused, with the conversation's messages at that moment, or the app has lost contact with it. */
export type RunSettled = Followed &
  ConversationMessages & {
    kind: 'terminal' | 'paused' | 'lost';
    /** The type of the event that ended or paused the run. Empty if the app got no such event. */
    terminal_type?: string;
    /** Why the conversation couldn't be read, or why the run couldn't be followed. */
    error?: string;
  };
