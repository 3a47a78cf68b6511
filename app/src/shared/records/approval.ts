// What the owner is asked before an agent acts on this computer, and what the owner answers.
import type { LineDiff } from '../line-diff.ts';
import type { Finding, Protection, RememberOption } from './permission.ts';
import type { Uncovered } from './restore.ts';

/** One request as the owner reads it. Its texts hold no words of ours: the page adds those. */
export interface ApprovalView {
  agent_id: string;
  agent_name: string;
  /** The kind of action; `control_session` for a session. */
  kind: string;
  /** Where the main window shows the card; empty when no conversation asked. */
  conversation_id: string;
  /** What is touched: the file, the command, the address, a session's goal. */
  subject: string;
  /** Where the subject's file or folder really is, when a link leads there. */
  real_place?: string;
  /** The other computer that a path of the request leads to. */
  server?: string;
  /** What else the answer covers: a new file's content, a task, arguments, sources. */
  detail?: string;
  /** The command line with which an MCP server starts, as long as the owner hasn't confirmed it. */
  starts?: string;
  /** What would change in a file that exists. */
  change?: LineDiff;
  /** The files named by a command that became others while it waited for this owner's first answer. */
  changed?: ChangedFile[];
  protected?: Protection | '';
  /** The standing grants that may be given with the answer. */
  remember: RememberOption[];
  allow_bypass: boolean;
  /** The folder or pattern that "never allow" would refuse; empty for every request of this kind. */
  deny_pattern?: string;
  /** The kind that names all that this refusal would cover, where that is more than the request's own. */
  deny_kind?: string;
  risk?: Finding[];
  /** The command will run protected; the owner may let it run normally this once. */
  protected_run?: boolean;
  /** Keys of the window's words. */
  note_keys?: string[];
  /** The files in its folder that a command could change or delete for good. */
  uncovered?: Uncovered;
  run?: RunCard;
  session_mode?: 'browser' | 'computer';
  minutes?: number;
}

export interface ChangedFile {
  path: string;
  /** Missing where the file is no text, or too long. */
  change?: LineDiff;
}

/** Another AI program's work, in the pieces of its sentence. */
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

/** The middle of a text that is too long to be sent at once. The page asks for it in pieces, as the owner reads on. */
export interface Unsent {
  from: number;
  to: number;
}

/** The first card of the queue. Times are in milliseconds since the epoch. */
export interface ApprovalCard extends ApprovalView {
  id: string;
  /** Of a text that is named here, the card holds only what comes before and after. */
  unsent?: Partial<Record<LongText, Unsent>>;
  /** 0 when it never runs out. */
  expires_at: number;
  /** Answers count from this moment. */
  armed_at: number;
  /** What runs or stands before it on this computer. An allowed request starts when that has ended. */
  waits_for?: string[];
}

export interface ApprovalState {
  item: ApprovalCard | null;
  /** How many cards stand behind it. */
  waiting: number;
}

/** The cards that wait on this computer, and who asks with the first. */
export interface LocalWaiting {
  count: number;
  head: { agent_name: string; kind: string } | null;
  /** Whose work each card holds up. */
  askers: { agent_id: string; conversation_id: string }[];
}

/** No answer counts until a card has stood this long: a click meant for something else must not land on it. */
export const ARM_DELAY_MS = 450;

export type OwnerAnswer =
  | { choice: 'allow'; remember?: string; bypass_hours?: number; unprotected?: true }
  | { choice: 'deny'; remember?: 'deny_rule' };

export type CancelReason = 'app_stopped' | 'signed_out';

/** How a card ended. An owner's answer holds only what the card offered. */
export type ApprovalAnswer =
  | OwnerAnswer
  | { choice: 'expired' }
  | { choice: 'withdrawn' }
  /** While the card stood behind others the question became another one, or none. */
  | { choice: 'outdated' }
  | { choice: 'cancelled'; reason: CancelReason };

export type AnswerReceipt =
  { ok: true } | { ok: false; reason: 'not_the_card' | 'not_current' | 'not_armed' };

/** What an AI program on this computer says when it needs the owner's sign-in. */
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
  /** Late: the agent has stopped waiting. */
  state: 'waiting' | 'opened' | 'late' | 'late_opened' | 'done' | 'done_late';
}

/** For whoever watches the program's sign-in. */
export interface SignInCardHandle {
  /** The program is signed in; `late` when the agent had stopped waiting. */
  done(late: boolean): void;
  /** The agent stops waiting. */
  late(): void;
  /** Whether the owner has closed the card. */
  closed(): boolean;
}
