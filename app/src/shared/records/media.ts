// Files that can only be loaded with the owner's session, and things that agents have made.

/** The reason behind an HTTP status that isn't OK. */
export type RefusedStatus = 'unauthorized' | 'forbidden' | 'not_found' | 'expired' | 'server_error' | 'error';

/** Why a file wasn't loaded. "refused": the app didn't even send the request. */
export type NotFetched =
  | { status: RefusedStatus; http_status: number }
  | { status: 'refused' | 'offline' | 'too_large'; reason: string };

export interface FetchedMedia {
  status: 'ok';
  bytes: number;
  content_type: string;
  /** ISO 8601. */
  fetched_at: string;
  last_modified: string;
}

/** "empty": the file is just being written; try again later. */
export type MediaResult = (FetchedMedia | NotFetched | { status: 'empty' }) & {
  /** Empty unless the status is "ok". */
  data_url: string;
  /** The caller's own value, by which it can recognise an outdated answer. */
  epoch?: unknown;
};

export interface Artifact {
  ts: string;
  kind: string;
  title: string;
  /** A platform path or a full address. */
  url: string;
  run_id: string;
  tool: string;
  origin: 'platform' | 'external' | 'invalid';
}

export interface ArtifactList {
  enabled: boolean;
  artifacts: Artifact[];
}

export interface DownloadRequest {
  url: string;
  title?: string;
  /** False saves into the downloads folder without a dialog, under a name that is free. */
  save_as?: boolean;
}

export type DownloadResult =
  | { ok: true; status: 'saved'; saved_path: string; bytes: number; content_type: string }
  | ({ ok: false } & (NotFetched | { status: 'cancelled' }));

/** `shown`: the file's type isn't safe to open, so it was shown in its folder instead. */
export type Opened = { ok: true; shown?: true } | { ok: false; reason: string };
