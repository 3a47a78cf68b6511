// The platform's records about conversations. Each type has only the fields that we read.

export interface ChatMessage {
  /** Missing on messages that the platform doesn't have yet. */
  id?: string | number;
  /** `user` is the owner, any other role the agent. */
  role: string;
  content: string;
  status?: string;
  run_id?: string;
  created_at?: string;
  delivery_acceptance?: { state?: string; task_id?: string };
  execution_routing?: ExecutionRouting;
  metadata?: {
    /** The agent wrote this while working; it isn't the final answer. */
    not_completion?: boolean;
    /** The summary at the end of the agent's turn, see `NextStep`. */
    next_step?: unknown;
    /** `joined` for a message that the owner sent while the agent was working. */
    lane_input?: string;
    [more: string]: unknown;
  };
}

/** How the platform carried out a turn. Only meaningful if `recorded`. */
export interface ExecutionRouting {
  recorded?: boolean;
  status?: string;
  profile?: string;
  orchestration_mode?: string;
  requires_tool_use?: boolean;
  receipt_required?: boolean;
  action_continuation?: boolean;
  fallback?: boolean;
  delegations_count?: number;
  completed_delegations_count?: number;
}

export interface RunPlan {
  title?: string;
  steps: { title?: string; name?: string; status?: string }[];
}

/** The newest 120 messages, oldest first, with the run that is still active. */
export interface ConversationMessages {
  messages?: ChatMessage[];
  execution_plan?: RunPlan;
  /** Only while a run is active. */
  active_run?: { id?: string };
  /** Ids (`ChatStartInput.id`) of messages sent from this computer that are already among these. */
  own?: string[];
}

export interface MessagePage {
  messages: ChatMessage[];
  has_more: boolean;
  /** An older platform can't load earlier pages. */
  unsupported?: true;
}

export interface ConversationSummary {
  id: string;
  title?: string;
  pinned?: boolean;
  group?: string;
  live_state?: string;
  unread?: boolean;
  channel?: string;
  updated_at?: string;
  created_at?: string;
  archived?: boolean;
}

export interface ArchivedConversation extends ConversationSummary {
  agent_id: string;
  agent_name?: string;
  archived_at?: string;
}

export interface ConversationSearchHit {
  conversation_id: string;
  conversation_title?: string;
  title?: string;
  /** The words around the match. */
  snippet?: string;
  created_at?: string;
  agent_id?: string;
  agent_name?: string;
}

export interface ConversationUsage {
  messages?: number;
  /** The used share of the agent's context, from 0 to 1. */
  fill?: number;
  credits?: number;
  /** With more messages than this, the agent gets the older ones only as a summary. */
  summarize_from?: number;
  summarized_messages?: number;
}

/** A run of a conversation, with its steps. */
export interface ActivityLogRun {
  id?: string;
  run_id?: string;
  status?: string;
  channel?: string;
  model?: string;
  created_at?: string;
  finished_at?: string;
  credits_burned?: number;
  credits?: number;
  /** The message that started it. */
  trigger?: string;
  reply?: string;
  error?: string;
  events?: LoggedEvent[];
  tools?: {
    tool?: string;
    status?: string;
    inner_status?: string;
    detail?: Record<string, unknown>;
    error?: string;
  }[];
}

export interface LoggedEvent {
  type: string;
  message?: string;
  title?: string;
  at?: string;
  metadata?: Record<string, unknown>;
}

/** What a step of a run has changed. */
export interface ChangeSummary {
  /** `file`, `record`, `records` or `settings`. */
  kind?: string;
  target?: string;
  /** The number of changed records. */
  count?: number;
  items: { field?: string; before?: string | number; after?: string | number }[];
  whole_file?: boolean;
  /** Whether the platform has left out some of the items. */
  truncated?: boolean;
}

/** The summary at the end of an agent's turn. */
export interface NextStep {
  recap: string;
  question?: string;
  /** Suggested answers to the question. */
  options?: { label?: string; message?: string }[];
  new_chapter?: boolean;
  topic?: string;
  /** The checklist at the end of the turn. */
  plan?: RunPlan;
}

export const MOST_ATTACHED_BYTES = 25 * 1024 * 1024;

/** What the platform has read in an uploaded file. */
export interface AttachResult {
  kind?: string;
  text?: string;
  /** A reference to an uploaded picture, to be sent with the message. */
  image_ref?: string;
}

export interface ConversationPatch {
  title?: string;
  pinned?: boolean;
  archived?: boolean;
  group?: string;
  /** Only `true` is sent. */
  read?: boolean;
}

/** Prefix of the temporary id of a new conversation, until the platform has given it one. */
export const BEGUN = 'begun:';

/** A file attached to a message, with the text that the platform has read in it. */
export interface MessageFile {
  kind: 'image' | 'audio' | 'file';
  filename: string;
  /** The file's content; for a picture a description. */
  text: string;
  imageRef?: string;
  /** Whether this was a long pasted text, not a file. */
  pasted?: boolean;
}

/** An unsent message, as it is stored on the disk. */
export interface StoredDraft {
  text: string;
  files: MessageFile[];
  /** The id of the message, if it was sent before and has failed. */
  message?: string;
}

/** A message that was sent but not accepted yet. Stored, so that it survives the page and the app. */
export interface LeavingMessage extends Pick<StoredDraft, 'text' | 'files'> {
  /** The message's id, made when the owner pressed "Send". Empty for a draft in a conversation that never got an id. */
  id: string;
  agentId: string;
  /** The conversation's id, or its temporary one, see `BEGUN`. */
  conversation: string;
}

/** The result of a sent message. */
export interface SentMessage {
  /** False if the message wasn't accepted, or if that is unknown. */
  arrived: boolean;
  conversationId: string;
  runId: string;
}

/** The most pictures in one message. The owner is told before sending if there are more. */
export const MOST_PICTURES = 10;

/** A message from the window. Other fields than these aren't sent to the platform. */
export interface ChatStartInput {
  message: string;
  /** Made when the owner pressed "Send". Stays the same when the message is sent again. */
  id?: string;
  /** The temporary id of a new conversation, see `BEGUN`. */
  begun?: string;
  /** Missing or empty for a new conversation. */
  conversation_id?: string;
  ui_language?: string;
  /** The id of the team mission's question that this message answers. */
  team_mission_input_request_id?: string;
  /** Only "plan" is sent. */
  interaction_mode?: string;
  image_refs?: string[];
}

/** The platform has accepted the message, and the app follows its run. */
export interface ChatStarted {
  error?: undefined;
  conversation?: { id?: string };
  run_id?: string;
  followup_run_id?: string;
  /** Empty if the answer had no run id. */
  followed_run_id: string;
  /** Whether this was another try after a failure. */
  isAgain: boolean;
}

/** The message answered a question that is no longer open. */
export interface StaleAnswer {
  error: 'stale_input_request';
  status: 409;
  detail: string;
}

export type ChatStartResult = ChatStarted | StaleAnswer;

export interface SteerResult {
  /** False if the run can no longer accept a note. */
  steered?: boolean;
  reason?: string;
}
