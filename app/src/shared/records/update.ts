// The state of updates, and release notes.

export type UpdatePhase =
  | 'idle'
  | 'checking'
  /** There is a newer version, which the owner must start to load, since automatic updates are off. */
  | 'available'
  | 'downloading'
  /** A newer version is verified and runs after a restart. */
  | 'ready'
  /** The newest version failed to start on this computer. */
  | 'blocked'
  | 'error'
  /** The newer version needs the full installer. */
  | 'full_install'
  /** The app wasn't started by a loader, as in a checkout, so it can't be updated. */
  | 'unsupported';

/** Keys are language codes. Each language has the same notes in the same order. */
export type ReleaseNotes = Record<string, string[]>;

export interface VersionNotes {
  version: string;
  /** In the owner's language, or else in English. */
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
  /** The newest version known; empty when none is. */
  latest: string;
  /** The newer version that is offered or runs after a restart. */
  update: ({ version: string } & Partial<CurrentNotes & FullInstallOffer>) | null;
  /** The error of the last check. */
  error: string;
  /** The progress of the download, from 0 to 1. */
  progress: number;
  last_check_at: string;
  /** Whether the owner started the last check. Only set after a check that found nothing newer. */
  checked_manually?: boolean;
  /** The running version is below `min_supported`, so the app may only offer to update. */
  required: boolean;
  min_supported: string;
  installer: FullInstallOffer | null;
  install: InstallProgress | null;
  /** Whether the app was started by a loader that can install updates. */
  supported: boolean;
  running_version: string;
  running_source: 'update' | 'bundled' | 'checkout';
  /** 0 without a loader. */
  loader_version: number;
  auto: boolean;
  /** Why the loader didn't start a downloaded version. */
  skipped: string;
  last_failure: { version: string; reason: string; at: string } | null;
}
