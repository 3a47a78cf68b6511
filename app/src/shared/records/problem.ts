// The types of records for support: errors from the log, and the state of the app.
import type { FollowView } from '../run-events.ts';
import type { ActionServiceView } from './action.ts';
import type { BuildView, SecretStorageMode } from './basics.ts';
import type { OAuthAttempt } from './connection.ts';
import type { PublicPolicy } from './permission.ts';

export type CrashKind = 'main_exception' | 'main_rejection' | 'window_gone' | 'process_gone' | 'window_error';

/** The greatest lengths of an entry's texts, in characters. */
export const MAX_MESSAGE = 500;
export const MAX_STACK = 4000;
export const MAX_WHERE = 200;

/** An entry of the crash log. The owner's folders, e-mail addresses and secrets are removed from its texts. */
export interface CrashEntry {
  id: string;
  /** When the error happened, in ISO 8601. */
  at: string;
  kind: CrashKind;
  message: string;
  stack: string;
  /** Where the error happened: a page, a script's file and line, "promise", or a step of the start. May be empty. */
  where: string;
  version: string;
  /** The first 12 characters of the hash of the commit from which this version was built. */
  build_sha: string;
}

/** An error in a page's own script. */
export interface WindowError {
  message: string;
  stack?: string;
  source?: string;
}

/** A change (a request that writes) that was sent but never answered. */
export interface UnansweredWrite {
  /** When the change was sent, in milliseconds since 1970. */
  sentAt: number;
}

export type CrashReportOutcome =
  | { ok: true; id: string; entries: number }
  | { ok: false; reason: 'nothing_to_send' | 'not_connected' }
  | { ok: false; reason: 'server_too_old' | 'failed'; detail: string };

/** The state of the app. Owners copy this record and send it to others, so it must not contain secrets. */
export interface DiagnosticsRecord {
  app: BuildView;
  api_base: string;
  /** The path of the profile folder. */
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
  /** The sessions in which agents control this computer at the moment. */
  control: { id: string; mode: string }[];
  runs: FollowView[];
  /** The sign-ins to outside services that are under way or have just ended. */
  oauth: OAuthAttempt[];
  /** How many actions are in each state, and how many ends of control sessions weren't reported yet. */
  journal: { claimed: number; executing: number; result_pending: number; pending_stops: number };
  /** When the record was made, in ISO 8601. */
  generated_at: string;
}
