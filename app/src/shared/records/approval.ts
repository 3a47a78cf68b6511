// The types of the cards that ask the owner before an agent acts on this computer, and of the owner's answers.
import type { ApprovalNote } from '../approval-notes.ts';
import type { LineDiff } from '../line-diff.ts';
import type { Finding, Protection, RememberOption } from './permission.ts';
import type { Uncovered } from './restore.ts';

/** One request for approval. The record holds only data: the page adds the sentences in the owner's language. */
export interface ApprovalView {
  agent_id: string;
  agent_name: string;
  /** The kind of the action; `control_session` if an agent wants to control a browser or the computer. */
  kind: string;
  /** The conversation in which the main window shows the card. Empty if the request comes from no conversation. */
  conversation_id: string;
  /** The file, command, address or session goal that the request is about. */
  subject: string;
  /** The real path of the subject, if its path leads through a link. */
  real_place?: string;
  /** The name of another computer, if a path of the request leads there. */
  server?: string;
  /** Further content that the owner approves: a new file's text, a task, arguments or a video's source files. */
  detail?: string;
  /** The command line that starts an MCP server, if the owner hasn't approved it before. */
  starts?: string;
  /** The changes to an existing file. */
  change?: LineDiff;
  /** Set if the owner is asked again: the files named by the command that changed while the earlier card waited. */
  changed?: ChangedFile[];
  protected?: Protection | '';
  /** The choices for "always allow". */
  remember: RememberOption[];
  allow_bypass: boolean;
  /** The folder or pattern that "never allow" would forbid. Empty if it would forbid every request of this kind. */
  deny_pattern?: string;
  /** The kind of action to name beside "never allow", if that choice would forbid more than the request's own kind. */
  deny_kind?: string;
  risk?: Finding[];
  /** Whether the command will be kept from changing the owner's files. The owner may allow it without this limit. */
  protected_run?: boolean;
  /** The notes that belong to the request's kind. `notesOf` returns these and all other notes of the card. */
  note_keys?: ApprovalNote[];
  /** Files in the command's folder that the command could change or delete without a backup. */
  uncovered?: Uncovered;
  run?: RunCard;
  session_mode?: 'browser' | 'computer';
  minutes?: number;
}

export interface ChangedFile {
  path: string;
  /** Missing if the file isn't text or is too long. */
  change?: LineDiff;
}

/** The facts for the card's sentence about a run of another AI program. */
export interface RunCard {
  /** The id of the AI program, in lower case. */
  program: string;
  program_name: string;
  access: 'read' | 'edit' | 'full';
  folder: string;
  folder_name: string;
  more_folders: number;
  folders: string[];
  purpose: string;
}

export type LongText = 'subject' | 'detail';

/** The middle of a long text, which the page loads in pieces while the owner scrolls. */
export interface Unsent {
  from: number;
  to: number;
}

/** The first card in the queue, with its times in milliseconds since 1970. */
export interface ApprovalCard extends ApprovalView {
  id: string;
  /** For each text that is too long, the part that the card leaves out. */
  unsent?: Partial<Record<LongText, Unsent>>;
  /** When the card expires; 0 if it never does. */
  expires_at: number;
  /** Answers before this time are ignored. */
  armed_at: number;
  /** The subjects of other actions on this computer that must end before the requested one can start. */
  waits_for?: string[];
}

export interface ApprovalState {
  item: ApprovalCard | null;
  /** The number of further cards in the queue. */
  waiting: number;
}

/** A summary of the cards that wait on this computer. `head` describes the first one. */
export interface LocalWaiting {
  count: number;
  head: { agent_name: string; kind: string } | null;
  /** The agent and the conversation of each card. */
  askers: { agent_id: string; conversation_id: string }[];
}

/** For this long a new card or moved button ignores clicks, since the owner may have meant something else. */
export const ARM_DELAY_MS = 450;

export type OwnerAnswer =
  | { choice: 'allow'; remember?: string; bypass_hours?: number; unprotected?: true }
  | { choice: 'deny'; remember?: 'deny_rule' };

export type CancelReason = 'app_stopped' | 'signed_out';

/** How a card ended. If the owner answered, the answer contains only options that the card offered. */
export type ApprovalAnswer =
  | OwnerAnswer
  | { choice: 'expired' }
  | { choice: 'withdrawn' }
  /** while the card waited behind other cards, its question has changed or is no longer needed */
  | { choice: 'outdated' }
  | { choice: 'cancelled'; reason: CancelReason };

export type AnswerReceipt =
  { ok: true } | { ok: false; reason: 'not_the_card' | 'not_current' | 'not_armed' };

/** An AI program on this computer that needs the owner to sign in, and the agent that wants to use it. */
export interface SignInRequest {
  /** The id of the AI program. */
  agent: string;
  /** The AI program's name as the owner sees it. */
  name: string;
  conversation_id: string;
  agent_id: string;
  agent_name: string;
  action_id: string;
}

export interface SignInCard extends SignInRequest {
  id: string;
  /**
   * "opened" and "late_opened": the owner has opened the program's sign-in. "late", "late_opened" and "done_late": the
   * agent has stopped waiting for the sign-in.
   */
  state: 'waiting' | 'opened' | 'late' | 'late_opened' | 'done' | 'done_late';
}

/** The functions by which the code that watches a program's sign-in updates the card. */
export interface SignInCardHandle {
  /** Call this when the program is signed in. `late` is true if the agent had stopped waiting. */
  done(late: boolean): void;
  /** Call this when the agent stops waiting. */
  late(): void;
  /** Whether the owner has closed the card. */
  closed(): boolean;
}
