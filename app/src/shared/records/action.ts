// What agents ask of this computer, as the platform, the window and the activity log know it.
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
  /** Since the app started, whatever their status. */
  actions_done: number;
}

export interface ActionServiceView extends ActionServiceState {
  /** The ids of the actions that are being handled. */
  inflight: string[];
  waiting_approval: number;
}

export type Reauthorized = { ok: true; device: { id: string } } | { ok: false; reason: 'register_failed' };

/** An action came to its end, whether or not the platform has heard of it yet. */
export interface ActionDone extends Omit<ActionOrigin, 'agent_id'> {
  id: string;
  kind: string;
  status: ActionStatus;
  /** Only of a render that was completed. */
  video?: RenderedVideo;
}

/** A time in which an agent drives a browser or the computer itself. */
export interface ControlSession {
  /** The platform's. */
  id: string;
  mode: 'browser' | 'computer';
  goal: string;
  /** Empty when unknown. */
  agent_name: string;
  agent_id: string;
  /** In milliseconds since 1970, as `started_at`. */
  expires_at: number;
  started_at: number;
  /** How many were asked for, whatever came of them. */
  steps: number;
  last_op: string;
  /** Of the latest look. */
  last_snapshot_id: string;
}

export interface ControlStateUpdate {
  reason: 'session_started' | 'session_ended' | 'step';
  sessions: ControlSession[];
}

/** How an action was decided, in the words of the activity log. Empty as far as it never came. */
export interface ActionTrail {
  subject: string;
  decision: '' | 'allow' | 'ask' | 'deny';
  decided_by: string;
  answer: string;
}

/** What an effect left on this computer. Only the owner's activity log gets it, never the platform. */
export interface LocalFacts extends KeptVersion {
  saved_path?: string;
  /** Where `saved_path` really led at the write. Undo refuses when it leads elsewhere now. */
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

/** One action as the activity log is told of it. */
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
  /** Only the newest. */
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
