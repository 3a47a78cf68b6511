// Records for support: logged errors and the app's state.
import type { FollowView } from '../run-events.ts';
import type { ActionServiceView } from './action.ts';
import type { BuildView, SecretStorageMode } from './basics.ts';
import type { OAuthAttempt } from './connection.ts';
import type { PublicPolicy } from './permission.ts';

export type CrashKind = 'main_exception' | 'main_rejection' | 'window_gone' | 'process_gone' | 'window_error';

/** The longest texts of an entry. */
export const MAX_MESSAGE = 500;
export const MAX_STACK = 4000;
export const MAX_WHERE = 200;

/** An entry of the crash log. Its texts are scrubbed: no folders of the owner, e-mail addresses or secrets. */
export interface CrashEntry {
  id: string;
  /** ISO 8601. */
  at: string;
  kind: CrashKind;
  message: string;
  stack: string;
  /** A page, a script's file and line, "promise", a step of the start, or nothing. */
  where: string;
  version: string;
  /** The first 12 characters of the commit's hash. */
  build_sha: string;
}

/** A failure of a page's own script. */
export interface WindowError {
  message: string;
  stack?: string;
  source?: string;
}

/** A change that was sent but never answered. */
export interface UnansweredWrite {
  /** In milliseconds since 1970. */
  sentAt: number;
}

export type CrashReportOutcome =
  | { ok: true; id: string; entries: number }
  | { ok: false; reason: 'nothing_to_send' | 'not_connected' }
  | { ok: false; reason: 'server_too_old' | 'failed'; detail: string };

/** Owners copy this record and send it to others, so it must not contain secrets. */
export interface DiagnosticsRecord {
  app: BuildView;
  api_base: string;
  /** The profile folder. */
  user_data: string;
  device: {
    id: string;
    name: string;
    revoked: boolean;
    server_protocol_version: number;
    connected_at: string;
  };
  session: { has_secret: boolean; secret_storage: SecretStorageMode };
  permissions: PublicPolicy;
  actions: ActionServiceView;
  /** The live sessions in which an agent controls this computer. */
  control: { id: string; mode: string }[];
  runs: FollowView[];
  /** The sign-ins to outside services that are under way or have just ended. */
  oauth: OAuthAttempt[];
  /** How many entries of the action journal are in each state. */
  journal: { claimed: number; executing: number; result_pending: number; pending_stops: number };
  /** ISO 8601. */
  generated_at: string;
}
