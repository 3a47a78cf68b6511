// Newer versions of the app, and what is new in one.

export type UpdatePhase =
  | 'idle'
  | 'checking'
  /** A newer version waits for the owner, since automatic updates are off. */
  | 'available'
  | 'downloading'
  /** A verified version waits for a restart. */
  | 'ready'
  /** The newest version has failed to start here. */
  | 'blocked'
  | 'error'
  /** The newer version needs the full installer. */
  | 'full_install'
  /** No loader started the app, so no update can run. */
  | 'unsupported';

/** By language code; every list says the same things in the same order. */
export type ReleaseNotes = Record<string, string[]>;

export interface VersionNotes {
  version: string;
  /** In the owner's language, else in English. */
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
  /** The version that is offered or waits for a restart. */
  update: ({ version: string } & Partial<CurrentNotes & FullInstallOffer>) | null;
  /** Of the last check. */
  error: string;
  /** Of the download, from 0 to 1. */
  progress: number;
  last_check_at: string;
  /** There once a check found nothing newer: whether the owner asked for it. */
  checked_manually?: boolean;
  /** The running version is below `min_supported`: nothing but updating may be offered. */
  required: boolean;
  min_supported: string;
  installer: FullInstallOffer | null;
  install: InstallProgress | null;
  /** A loader that can take updates started the app. */
  supported: boolean;
  running_version: string;
  running_source: 'update' | 'bundled' | 'checkout';
  /** 0 without a loader. */
  loader_version: number;
  auto: boolean;
  /** Why the loader passed over a version that was waiting. */
  skipped: string;
  last_failure: { version: string; reason: string; at: string } | null;
}
