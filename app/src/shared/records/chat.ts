// The types of the platform's records about conversations. Each type has only the fields that the app reads.

export interface ChatMessage {
  /** Missing for messages that the platform doesn't have yet. */
  id?: string | number;
  /** `user` for the owner; any other role means the agent. */
  role: string;
  content: string;
  status?: string;
  run_id?: string;
  created_at?: string;
  delivery_acceptance?: { state?: string; task_id?: string };
  execution_routing?: ExecutionRouting;
  metadata?: {
    /** Whether the agent wrote this message while it was working. Such a message isn't the final answer. */
    not_completion?: boolean;
    /** The summary at the end of the agent's turn: a `NextStep` whose fields haven't been checked yet. */
    next_step?: unknown;
    /** "joined" for a message that the owner sent while the agent was working. */
    lane_input?: string;
    [more: string]: unknown;
  };
}

/** How the platform carried out a turn. The other fields mean something only if `recorded` is true. */
interface ExecutionRouting {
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

/** The newest 120 messages of a conversation, oldest first, with the run that is still active. */
export interface ConversationMessages {
  messages?: ChatMessage[];
  execution_plan?: RunPlan;
  /** Only while a run is active. */
  active_run?: { id?: string };
  /** The ids (`ChatStartInput.id`) of those `messages` that were sent from this computer. */
  sentFromHere?: string[];
}

export interface MessagePage {
  messages: ChatMessage[];
  has_more: boolean;
  /** Set if the platform is too old to load earlier messages. */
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
  /** The text around the words that were found. */
  snippet?: string;
  created_at?: string;
  agent_id?: string;
  agent_name?: string;
}

export interface ConversationUsage {
  messages?: number;
  /** How much of the agent's context is used, from 0 to 1. */
  fill?: number;
  credits?: number;
  /** If the conversation has more messages than this, the agent gets the older ones only as a summary. */
  summarize_from?: number;
  summarized_messages?: number;
}

/** A run in a conversation, with its steps. */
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
  /** The message that started the run. */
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
  /** What was changed: a `file`, one `record`, several `records` or `settings`. */
  kind?: string;
  target?: string;
  /** The number of changed records. */
  count?: number;
  items: { field?: string; before?: string | number; after?: string | number }[];
  whole_file?: boolean;
  /** Whether the platform has left out some of the `items`. */
  truncated?: boolean;
}

/** The summary that the platform makes at the end of an agent's turn. */
export interface NextStep {
  recap: string;
  question?: string;
  /** Suggested answers to the question. */
  options?: { label?: string; message?: string }[];
  new_chapter?: boolean;
  topic?: string;
  /** The agent's checklist as it was at the end of the turn. */
  plan?: RunPlan;
}

export const MOST_ATTACHED_BYTES = 25 * 1024 * 1024;

/** What the platform returns for an uploaded file. `text` is what it has read from the file. */
export interface AttachResult {
  kind?: string;
  text?: string;
  /** The platform's reference to an uploaded picture, which is sent with the message. */
  image_ref?: string;
}

export interface ConversationPatch {
  title?: string;
  pinned?: boolean;
  archived?: boolean;
  group?: string;
  /** Marks the conversation as read. False isn't sent. */
  read?: boolean;
}

/** How the temporary id of a new conversation begins, until the platform has given it the final one. */
export const BEGUN = 'begun:';

/** A file that is attached to a message, with the text that the platform has read from it. */
export interface MessageFile {
  kind: 'image' | 'audio' | 'file';
  filename: string;
  /** The file's text. For a picture, a description of it. */
  text: string;
  imageRef?: string;
  /** Whether this is a long text that the owner pasted, not a file. */
  pasted?: boolean;
}

/** An unsent message, as it is stored on the disk. */
export interface StoredDraft {
  text: string;
  files: MessageFile[];
  /** The message's id, if the message was sent before and that failed. */
  message?: string;
}

/** A message that was sent but not accepted yet. Stored on the disk, in case the page or the app is closed. */
export interface LeavingMessage extends Pick<StoredDraft, 'text' | 'files'> {
  /**
   * The message's id, made when the owner pressed "Send". `messagesLeaving` also lists drafts of conversations that
   * were never begun: for these it is empty.
   */
  id: string;
  agentId: string;
  /** The conversation's id. For a new conversation its temporary id, see `BEGUN`. */
  conversation: string;
}

/** What has become of a message that was sent. */
export interface SentMessage {
  /** False if the platform didn't accept the message, or if that is unknown. */
  arrived: boolean;
  conversationId: string;
  runId: string;
}

/** The most pictures in one message. If there are more, the owner is told before sending. */
export const MOST_PICTURES = 10;

/** A message that the window sends. Nothing that a page adds to these fields reaches the platform. */
export interface ChatStartInput {
  message: string;
  /** The message's id, made when the owner pressed "Send". The id stays the same when the message is sent again. */
  id?: string;
  /** The temporary id of a new conversation, see `BEGUN`. */
  begun?: string;
  /** The conversation's id. Missing or empty for a new conversation. */
  conversation_id?: string;
  ui_language?: string;
  /** The id of the question that this message answers, if a team mission (agents' common work) has asked it. */
  team_mission_input_request_id?: string;
  /** Only "plan" is sent; other values are left out. */
  interaction_mode?: string;
  image_refs?: string[];
}

/** The platform has accepted the message, and the app follows the run that the message started. */
export interface ChatStarted {
  error?: undefined;
  conversation?: { id?: string };
  run_id?: string;
  followup_run_id?: string;
  /** The id of the run that the app follows. Empty if the platform's answer contained no run id. */
  followed_run_id: string;
  /** Whether the message had been sent before, without success. */
  isAgain: boolean;
}

/** The platform refused the message, since it answers a question that is no longer open. */
interface StaleAnswer {
  error: 'stale_input_request';
  status: 409;
  detail: string;
}

export type ChatStartResult = ChatStarted | StaleAnswer;

export interface SteerResult {
  /** False if the run can no longer accept a note from the owner. */
  steered?: boolean;
  reason?: string;
}
