// Actions that agents ask for on this computer, as the platform, the window and the activity log get them.
import type { RenderedVideo } from './video.ts';

/** Who asked, and from where. Each is empty when the platform didn't say. */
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
  /** The platform has switched local actions off. */
  | 'feature_dark'
  | 'session_expired'
  | 'crashed'
  | 'stopped';

export interface ActionServiceState {
  phase: ActionPhase;
  device_id: string;
  /** When the platform last answered a poll, in milliseconds; 0 before the first. */
  last_poll_at: number;
  /** The latest failure; it stays after things work again. */
  last_error: string;
  revoked: boolean;
  session_expired: boolean;
  /** The number of actions since the app started, of any status. */
  actions_done: number;
}

export interface ActionServiceView extends ActionServiceState {
  /** The ids of the actions that are being handled. */
  inflight: string[];
  waiting_approval: number;
}

export type Reauthorized = { ok: true; device: { id: string } } | { ok: false; reason: 'register_failed' };

/** An action has ended. The platform may not know it yet. */
export interface ActionDone extends Omit<ActionOrigin, 'agent_id'> {
  id: string;
  kind: string;
  status: ActionStatus;
  /** Only for a completed video render. */
  video?: RenderedVideo;
}

/** A period in which an agent controls a browser or the whole computer. */
export interface ControlSession {
  /** The platform's id. */
  id: string;
  mode: 'browser' | 'computer';
  goal: string;
  /** Empty when unknown. */
  agent_name: string;
  agent_id: string;
  /** In milliseconds since 1970, as `started_at`. */
  expires_at: number;
  started_at: number;
  /** The number of steps so far, also failed ones. */
  steps: number;
  last_op: string;
  /** The id of the latest picture of the screen or page. */
  last_snapshot_id: string;
}

export interface ControlStateUpdate {
  reason: 'session_started' | 'session_ended' | 'step';
  sessions: ControlSession[];
}

/** How an action was decided, for the activity log. Fields are empty if it ended before that step. */
export interface ActionTrail {
  subject: string;
  decision: '' | 'allow' | 'ask' | 'deny';
  decided_by: string;
  answer: string;
}

/** What an action has changed on this computer. Only for the owner's activity log, never sent to the platform. */
export interface LocalFacts extends KeptVersion {
  saved_path?: string;
  /** `saved_path` with all links followed, at the time of writing. Undo refuses if it leads elsewhere now. */
  resolved_path?: string;
  created_new?: boolean;
  /** Empty when the file could not be read back. */
  sha256_after?: string;
}

/** The previous version of an overwritten file, or why there is none. */
export interface KeptVersion {
  backup_path?: string;
  sha256_before?: string;
  backup_skipped?: string;
}

/** One action for the activity log. */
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
  /** The action's id, or the job's for a command in the background. */
  id: string;
  command: string;
  text: string;
  background?: boolean;
  ended?: boolean;
  exit_code?: number | null;
}

/** A command that an agent left running, or that ended lately. */
export interface BackgroundCommand {
  id: string;
  command: string;
  cwd: string;
  agent_id: string;
  run_id: string;
  running: boolean;
  /** Null while it runs; -1 when it ended without one. */
  exit_code: number | null;
  started_at: number;
  /** Only the newest part of the output. */
  output: string;
}

export interface PageViewed {
  run_id: string;
  conversation_id: string;
  address: string;
  title: string;
  width: number;
  /** A JPEG data address. */
  picture: string;
}
