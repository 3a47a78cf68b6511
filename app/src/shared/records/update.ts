// The types of the state of updates, and of release notes.

type UpdatePhase =
  | 'idle'
  | 'checking'
  /** there is a newer version, but automatic updates are off, so the owner has to start the download */
  | 'available'
  | 'downloading'
  /** a newer version was downloaded and checked, and runs after a restart */
  | 'ready'
  /** the newest version failed to start on this computer */
  | 'blocked'
  | 'error'
  /** the newer version can be installed only by the full installer */
  | 'full_install'
  /** the app wasn't started by a loader (for example from a checkout), so it can't be updated */
  | 'unsupported';

/** Maps language codes to the notes in that language. Each language has the same notes in the same order. */
export type ReleaseNotes = Record<string, string[]>;

export interface VersionNotes {
  version: string;
  /** In the owner's language, or in English if the notes don't exist in that language. */
  notes: string[];
}

export interface CurrentNotes extends VersionNotes {
  notes_by_language: ReleaseNotes | null;
}

export interface FullInstallOffer {
  download_url: string;
  installer_version: string;
  installer_sha256: string;
  installer_size: number;
}

export interface InstallProgress {
  phase: 'downloading' | 'verifying' | 'verified' | 'installing' | 'error';
  /** From 0 to 1. */
  progress: number;
  error: string;
}

export interface UpdateStatus {
  phase: UpdatePhase;
  /** The newest known version. Empty if no check has succeeded yet. */
  latest: string;
  /** The newer version that the app offers, or that runs after a restart. */
  update: ({ version: string } & Partial<CurrentNotes & FullInstallOffer>) | null;
  /** Why the last check for updates failed. Empty if it succeeded. */
  error: string;
  /** The progress of the download, from 0 to 1. */
  progress: number;
  last_check_at: string;
  /** Whether the owner started the last check. Set only if that check found nothing newer. */
  checked_manually?: boolean;
  /** Whether the running version is older than `min_supported`. Then the owner can only update the app. */
  required: boolean;
  min_supported: string;
  installer: FullInstallOffer | null;
  install: InstallProgress | null;
  /** Whether the app was started by a loader that can install updates. */
  supported: boolean;
  running_version: string;
  running_source: 'update' | 'bundled' | 'checkout';
  /** The loader's version; 0 if the app was started without one. */
  loader_version: number;
  auto: boolean;
  /** Why the loader didn't start a version that was downloaded. Empty if it did. */
  skipped: string;
  last_failure: { version: string; reason: string; at: string } | null;
}
