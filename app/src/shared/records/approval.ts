// Cards that ask the owner before an agent acts on this computer, and the owner's answers.
import type { ApprovalNote } from '../approval-notes.ts';
import type { LineDiff } from '../line-diff.ts';
import type { Finding, Protection, RememberOption } from './permission.ts';
import type { Uncovered } from './restore.ts';

/** One request for approval. Holds only data: the page adds the sentences in the owner's language. */
export interface ApprovalView {
  agent_id: string;
  agent_name: string;
  /** The kind of action; `control_session` for a session. */
  kind: string;
  /** Where the main window shows the card; empty when no conversation asked. */
  conversation_id: string;
  /** The file, command, address or session goal that the request is about. */
  subject: string;
  /** The subject's real path, if it leads through a link. */
  real_place?: string;
  /** The name of another computer, if a path of the request leads there. */
  server?: string;
  /** What the owner also approves: a new file's content, a task, arguments, sources. */
  detail?: string;
  /** The command line that starts an MCP server, if the owner hasn't approved it before. */
  starts?: string;
  /** The changes to an existing file. */
  change?: LineDiff;
  /** Files named by a command that have changed while the command waited for its first approval. */
  changed?: ChangedFile[];
  protected?: Protection | '';
  /** The choices for "always allow". */
  remember: RememberOption[];
  allow_bypass: boolean;
  /** The folder or pattern that "never allow" would cover; empty if it covers every request of this kind. */
  deny_pattern?: string;
  /** The kind to name beside "never allow", if that covers more than the request's own kind. */
  deny_kind?: string;
  risk?: Finding[];
  /** The command will run confined. The owner may let it run unconfined this once. */
  protected_run?: boolean;
  /** What the request's kind adds to its card. `notesOf` returns all notes. */
  note_keys?: ApprovalNote[];
  /** Files in the command's folder that it could change or delete without a backup. */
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

/** The facts for the sentence about a run of another AI program. */
export interface RunCard {
  /** The program's id in lower case. */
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

/** The middle of a long text, which isn't sent with the card. The page loads it in pieces as the owner scrolls. */
export interface Unsent {
  from: number;
  to: number;
}

/** The first card of the queue. Times are in milliseconds since the epoch. */
export interface ApprovalCard extends ApprovalView {
  id: string;
  /** For each text that is too long: the part that the card leaves out. */
  unsent?: Partial<Record<LongText, Unsent>>;
  /** 0 if the card never expires. */
  expires_at: number;
  /** Answers before this moment are ignored. */
  armed_at: number;
  /** Other actions on this computer that must end before this one can start. */
  waits_for?: string[];
}

export interface ApprovalState {
  item: ApprovalCard | null;
  /** The number of further cards in the queue. */
  waiting: number;
}

/** A summary of the cards that wait on this computer. `head` describes the first. */
export interface LocalWaiting {
  count: number;
  head: { agent_name: string; kind: string } | null;
  /** The agent and conversation of each card. */
  askers: { agent_id: string; conversation_id: string }[];
}

/** A new card ignores answers for this long, since a click may have been meant for something else. */
export const ARM_DELAY_MS = 450;

export type OwnerAnswer =
  | { choice: 'allow'; remember?: string; bypass_hours?: number; unprotected?: true }
  | { choice: 'deny'; remember?: 'deny_rule' };

export type CancelReason = 'app_stopped' | 'signed_out';

/** How a card ended. An owner's answer contains only options that the card offered. */
export type ApprovalAnswer =
  | OwnerAnswer
  | { choice: 'expired' }
  | { choice: 'withdrawn' }
  /** The question has changed or is no longer needed, since the card waited behind others. */
  | { choice: 'outdated' }
  | { choice: 'cancelled'; reason: CancelReason };

export type AnswerReceipt =
  { ok: true } | { ok: false; reason: 'not_the_card' | 'not_current' | 'not_armed' };

/** An AI program on this computer needs the owner to sign in. */
export interface SignInRequest {
  /** The program's id. */
  agent: string;
  /** The program's display name. */
  name: string;
  conversation_id: string;
  agent_id: string;
  agent_name: string;
  action_id: string;
}

export interface SignInCard extends SignInRequest {
  id: string;
  /** "late…": the agent has stopped waiting. */
  state: 'waiting' | 'opened' | 'late' | 'late_opened' | 'done' | 'done_late';
}

/** The functions by which the code that watches a program's sign-in updates the card. */
export interface SignInCardHandle {
  /** The program is signed in; `late` when the agent had stopped waiting. */
  done(late: boolean): void;
  /** The agent stops waiting. */
  late(): void;
  /** Whether the owner has closed the card. */
  closed(): boolean;
}
