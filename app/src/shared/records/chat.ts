// What the platform holds of a conversation. Each record names the fields we read; more may be there.

export interface ChatMessage {
  /** Missing on rows that only this window knows. */
  id?: string | number;
  /** `user` is the owner; everybody else is the agent. */
  role: string;
  content: string;
  status?: string;
  run_id?: string;
  created_at?: string;
  delivery_acceptance?: { state?: string; task_id?: string };
  execution_routing?: ExecutionRouting;
  metadata?: {
    /** A note written while working, not the answer of its turn. */
    not_completion?: boolean;
    /** How the platform closed the turn. */
    next_step?: unknown;
    /** `joined` on words that reached an agent already at work. */
    lane_input?: string;
    [more: string]: unknown;
  };
}

/** How the platform went about a turn. Without `recorded` it says nothing. */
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

/** The newest 120 messages, oldest first, with what still goes on. */
export interface ConversationMessages {
  messages?: ChatMessage[];
  execution_plan?: RunPlan;
  /** Only while a run lives. */
  active_run?: { id?: string };
  /** The ids of messages from here that stand among these. */
  own?: string[];
}

export interface MessagePage {
  messages: ChatMessage[];
  has_more: boolean;
  /** An older platform has no earlier pages. */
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
  /** 1 is full. */
  fill?: number;
  credits?: number;
  /** From this many messages on, the agent reads the older ones only as a summary. */
  summarize_from?: number;
  summarized_messages?: number;
}

/** A run of a conversation, with what it did. */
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
  /** The words that started it. */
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

/** What a step changed, as the platform recorded it. */
export interface ChangeSummary {
  /** `file`, `record`, `records` or `settings`. */
  kind?: string;
  target?: string;
  /** Of records. */
  count?: number;
  items: { field?: string; before?: string | number; after?: string | number }[];
  whole_file?: boolean;
  /** The platform cut its record short. */
  truncated?: boolean;
}

/** How the platform closed a turn. */
export interface NextStep {
  recap: string;
  question?: string;
  /** Prepared answers to the question. */
  options?: { label?: string; message?: string }[];
  new_chapter?: boolean;
  topic?: string;
  /** The checklist as the turn left it. */
  plan?: RunPlan;
}

export const MOST_ATTACHED_BYTES = 25 * 1024 * 1024;

/** What the platform read in a file. */
export interface AttachResult {
  kind?: string;
  text?: string;
  /** Of a picture that was uploaded for a message, and goes back with it. */
  image_ref?: string;
}

export interface ConversationPatch {
  title?: string;
  pinned?: boolean;
  archived?: boolean;
  group?: string;
  /** Only `true` is passed on. */
  read?: boolean;
}

/** Begins what the app calls a conversation until the platform has given it an id. */
export const BEGUN = 'begun:';

/** One that goes with a message, and what the platform has read in it. */
export interface MessageFile {
  kind: 'image' | 'audio' | 'file';
  filename: string;
  /** Its content; for a picture, what the platform saw in it. */
  text: string;
  imageRef?: string;
  /** It was a long text on the clipboard. */
  pasted?: boolean;
}

/** What the owner has written and not sent, as it is stored. */
export interface StoredDraft {
  text: string;
  files: MessageFile[];
  /** The id of the message that this was, before it came back. */
  message?: string;
}

/** Sent, and not answered yet. It outlives the page and the app. */
export interface LeavingMessage extends Pick<StoredDraft, 'text' | 'files'> {
  /** That of its change, made at the press. Empty for a draft in a conversation that never got its id. */
  id: string;
  agentId: string;
  /** Its id, or what the window calls it until the platform has named it. */
  conversation: string;
}

/** What became of it. */
export interface SentMessage {
  /** Otherwise it wasn't, or nobody can tell. */
  arrived: boolean;
  conversationId: string;
  runId: string;
}

/** A message takes no more; what the owner adds beyond that is told to them before they send it. */
export const MOST_PICTURES = 10;

/** A message as the window hands it over. Nothing else of it reaches the platform. */
export interface ChatStartInput {
  message: string;
  /** Made at the press, and the same for each further try. */
  id?: string;
  /** What the window calls a conversation that the platform doesn't know yet. */
  begun?: string;
  /** Missing or empty: a new conversation. */
  conversation_id?: string;
  ui_language?: string;
  /** The question of a team's mission that this message answers. */
  team_mission_input_request_id?: string;
  /** Only "plan" is passed on. */
  interaction_mode?: string;
  image_refs?: string[];
}

/** The platform took the message, and its run is followed. */
export interface ChatStarted {
  error?: undefined;
  conversation?: { id?: string };
  run_id?: string;
  followup_run_id?: string;
  /** Empty when the platform named no run. */
  followed_run_id: string;
  /** An earlier try had failed. */
  isAgain: boolean;
}

/** The message answered a question that no longer waits. */
export interface StaleAnswer {
  error: 'stale_input_request';
  status: 409;
  detail: string;
}

export type ChatStartResult = ChatStarted | StaleAnswer;

export interface SteerResult {
  /** False when the run can no longer take a note. */
  steered?: boolean;
  reason?: string;
}
