/** Starts the updater, and tells `loader.ts`, which has started the app, that this version works. */
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { loaderRecord } from '../foundation/loader-record.ts';
import { badVersions } from '../loader/staged-state.ts';
import { isVersion } from '../loader/update-verify.ts';
import { appVersion } from '../settings/build-identity.ts';
import { messageOf } from '../shared/error-mark.ts';
import type { UpdateStatus } from '../shared/records/update.ts';
import { stagedNotes } from './release-notes.ts';
import { startChecks, type CheckOptions } from './update-check.ts';
import {
  activeLoader,
  isAboveRunning,
  openStatus,
  store,
  storedState,
  type Loader,
  type UpdateView,
} from './update-status.ts';
import { openWhatsNew } from './whats-new.ts';

export interface UpdaterOptions extends CheckOptions {
  send(status: UpdateStatus): void;
  /** Whether the app was connected to the platform before this start. If not, it is a new installation. */
  existingProfile?: boolean;
  loader?: Loader | null;
}

export function init(options: UpdaterOptions) {
  const { send, existingProfile = false, loader = loaderRecord() ?? null, ...checks } = options;
  openStatus(loader, send, () => ({ ...restoredRequirement(), ...restoredPhase() }));
  openWhatsNew(existingProfile);
  startChecks(checks);
}

function restoredRequirement(): Partial<UpdateView> {
  const { required_min } = storedState();
  return isAboveRunning(required_min) ? { required: true, min_supported: required_min } : {};
}

function restoredPhase(): Partial<UpdateView> {
  const state = storedState();
  const staged = state.current?.version;
  if (isAboveRunning(staged) && !badVersions(state).includes(staged))
    return { phase: 'ready', latest: staged, update: stagedNotes(activeLoader()!.updates_root, staged) };
  const failed = state.last_failure?.version;
  return isAboveRunning(failed) ? { phase: 'blocked', latest: failed, update: { version: failed } } : {};
}

/**
 * Called when the main window makes its first call. Tells `loader.ts`, which has started the app, that this version
 * works, and removes older versions.
 */
export function confirmBoot() {
  const loader = activeLoader();
  if (!loader) return;
  const { updates_root: root, running } = loader;
  try {
    const kept = [appVersion(), storedState().current?.version];
    const last_started = { version: appVersion(), source: running.source, at: new Date().toISOString() };
    const ran_well = running.source === 'update' ? { ran_well: appVersion() } : {};
    store({ pending_boot: null, last_started, ...ran_well });
    for (const name of readdirSync(root))
      if (isVersion(name) && !kept.includes(name)) rmSync(join(root, name), { recursive: true, force: true });
  } catch (failure) {
    console.error('Confirming this start:', messageOf(failure));
  }
}
