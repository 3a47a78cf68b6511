// The types of the actions that agents ask for on this computer, for the platform, the window and the activity log.
import type { RenderedVideo } from './video.ts';

/** The agent that asked for an action, with its run and conversation. Fields may be empty. */
export interface ActionOrigin {
  agent_id: string;
  agent_name: string;
  run_id: string;
  conversation_id: string;
}

export type ActionStatus = 'completed' | 'failed' | 'denied' | 'cancelled' | 'expired';

export type ActionPhase =
  | 'idle'
  | 'booting'
  | 'polling'
  | 'revoked'
  | 'waiting_register'
  | 'backoff'
  /** the platform has switched local actions off */
  | 'feature_dark'
  | 'session_expired'
  | 'crashed'
  | 'stopped';

export interface ActionServiceState {
  phase: ActionPhase;
  device_id: string;
  /** When the platform last answered a poll, in milliseconds since 1970; 0 before the first answer. */
  last_poll_at: number;
  /** The latest failure, which stays here after things work again. */
  last_error: string;
  revoked: boolean;
  session_expired: boolean;
  /** The number of actions that have ended since the app started, whatever their status. */
  actions_done: number;
}

export interface ActionServiceView extends ActionServiceState {
  /** The ids of the actions that are being carried out. */
  inflight: string[];
  waiting_approval: number;
}

export type Reauthorized = { ok: true; device: { id: string } } | { ok: false; reason: 'register_failed' };

/** An action has ended. The platform may not know that yet. */
export interface ActionDone extends Omit<ActionOrigin, 'agent_id'> {
  id: string;
  kind: string;
  status: ActionStatus;
  /** The finished video. Only for a completed video render. */
  video?: RenderedVideo;
}

/** A period in which an agent controls a browser or the whole computer. */
export interface ControlSession {
  /** The platform's id of the session. */
  id: string;
  mode: 'browser' | 'computer';
  goal: string;
  /** Empty if unknown. */
  agent_name: string;
  agent_id: string;
  /** In milliseconds since 1970, like `started_at`. */
  expires_at: number;
  started_at: number;
  /** The number of steps so far, including failed ones. */
  steps: number;
  last_op: string;
  /** The id of the latest picture that the agent got of the screen or page. */
  last_snapshot_id: string;
}

export interface ControlStateUpdate {
  reason: 'session_started' | 'session_ended' | 'step';
  sessions: ControlSession[];
}

/** How it was decided whether an action may be done. Fields of steps that the action didn't reach are empty. */
export interface ActionTrail {
  subject: string;
  decision: '' | 'allow' | 'ask' | 'deny';
  decided_by: string;
  answer: string;
}

/** What an action has changed on this computer. Only for the owner's activity log, never sent to the platform. */
export interface LocalFacts extends KeptVersion {
  saved_path?: string;
  /** Where `saved_path` led at the time of writing, with all links followed. Undo refuses if it leads elsewhere now. */
  resolved_path?: string;
  /** Where the file's disk was mounted, if not at the root. Undo refuses while the disk isn't mounted there. */
  disk?: string;
  created_new?: boolean;
  /** Set if the file was deleted. */
  removed?: true;
  /** The digest of the written file. Empty if the file couldn't be read again. */
  sha256_after?: string;
}

/** Where the previous version of an overwritten file is kept, or why it isn't. */
export interface KeptVersion {
  backup_path?: string;
  sha256_before?: string;
  backup_skipped?: string;
}

/** One action as an entry of the activity log. */
export interface ActionRow extends ActionOrigin, ActionTrail, LocalFacts {
  type: 'action';
  owner_id: string;
  kind: string;
  status: ActionStatus;
  error: string;
}

export interface CommandOutput {
  run_id: string;
  conversation_id: string;
  /** The id of the action, or for a command in the background the id of its job. */
  id: string;
  command: string;
  text: string;
  background?: boolean;
  ended?: boolean;
  exit_code?: number | null;
}

/** A command that an agent left running in the background, or that ended lately. */
export interface BackgroundCommand {
  id: string;
  command: string;
  cwd: string;
  agent_id: string;
  run_id: string;
  running: boolean;
  /** Null while the command runs; -1 if it ended without an exit code. */
  exit_code: number | null;
  started_at: number;
  /** The newest part of the output. */
  output: string;
  /** Set if the command's program goes on when the app quits; see `left-running.ts`. */
  outlives_app?: true;
}

export interface PageViewed {
  run_id: string;
  conversation_id: string;
  address: string;
  title: string;
  width: number;
  /** The page's picture, a JPEG as a data URL. */
  picture: string;
}
