// Records about loading and saving files that need the owner's session, and about things that agents have made.

/** What an HTTP status of a refused request means. */
export type RefusedStatus = 'unauthorized' | 'forbidden' | 'not_found' | 'expired' | 'server_error' | 'error';

/** Why a file wasn't loaded. "refused" means that the app didn't even send the request. */
export type NotFetched =
  | { status: RefusedStatus; http_status: number }
  | { status: 'refused' | 'offline' | 'too_large'; reason: string };

interface FetchedMedia {
  status: 'ok';
  bytes: number;
  content_type: string;
  /** When the file was loaded, in ISO 8601. */
  fetched_at: string;
  last_modified: string;
}

/** The result of loading a file. "empty": it is just being written, so try again later. */
export type MediaResult = (FetchedMedia | NotFetched | { status: 'empty' }) & {
  /** The file as a data URL. Empty unless the status is "ok". */
  data_url: string;
  /** The value that the page sent with its call, by which the page can recognise an outdated answer. */
  epoch?: unknown;
};

export interface Artifact {
  ts: string;
  kind: string;
  title: string;
  /** A path on the platform or a full address. */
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
  /** If false, the file is saved in the downloads folder without a dialog, under a name that no other file has. */
  save_as?: boolean;
}

export type DownloadResult =
  | { ok: true; status: 'saved'; saved_path: string; bytes: number; content_type: string }
  | ({ ok: false } & (NotFetched | { status: 'cancelled' }));

/** `shown` is set if the file's type isn't safe to open, so that the file was only shown in its folder. */
export type Opened = { ok: true; shown?: true } | { ok: false; reason: string };
