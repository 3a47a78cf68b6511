/** Offers the release notes after an update, at every start until the owner has seen them. */
import { appVersion } from '../settings/build-identity.ts';
import type { VersionNotes } from '../shared/records/update.ts';
import { currentNotes } from './release-notes.ts';
import { activeLoader, isAboveRunning, store, storedState } from './update-status.ts';

let wasInUse = false;

export function openWhatsNew(existingProfile: boolean) {
  wasInUse = existingProfile;
}

export function whatsNew(): VersionNotes | null {
  const { version, notes } = currentNotes();
  const { whats_new_seen, first_version } = storedState();
  // shows no notes that the owner has seen already, and none after the owner went back from a newer version to this one
  if (!activeLoader() || whats_new_seen === version || isAboveRunning(whats_new_seen)) return null;
  const isFirstQuestion = !whats_new_seen && !first_version;
  if (isFirstQuestion) store({ first_version: version });
  // shows no notes after a new installation
  if (notes.length && (wasInUse || !isFirstQuestion)) return { version, notes };
  ackWhatsNew();
  return null;
}

export function ackWhatsNew() {
  store({ whats_new_seen: appVersion() });
  return true;
}
