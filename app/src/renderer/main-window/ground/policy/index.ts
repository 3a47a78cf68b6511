// The window's copy of the owner's permission rules for this computer. The main process applies the rules. Everything
// that shows the permission mode reads it from this copy.
import type { PermissionMode, PolicyView } from '../../../../shared/records/permission.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { whenSignedIn } from '../sign-in/index.ts';

/** The rules are read again after a day at the latest: no timer can wait for a bypass that ends in over 24 days. */
const longestWait = 24 * 3_600_000;

const changed = listeners();
const chosen = listeners<PermissionMode>();
let known: PolicyView | null = null;
let bypassEnd: ReturnType<typeof setTimeout> | undefined;

export function startPolicy() {
  qv2.onPermissionsChanged(takePolicy);
  whenSignedIn(lookAgain, { afterMainView: false });
  // reads the rules again when the window gets the focus: timers stop while the computer sleeps, a bypass doesn't
  window.addEventListener('focus', () => bypassEnd !== undefined && lookAgain());
}

/** The permission rules; null until they were read. */
export const policy = (): Readonly<PolicyView> | null => known;

export const permissionMode = (): PermissionMode => known?.effective_mode ?? 'ask';

/** Adds a listener, called after every change of the rules and when a bypass ends. Returns a function to remove it. */
export const onPolicyChanged = changed.add;

/** Adds a listener, called when the owner has chosen a mode in this window and it is in force. */
export const onModeChosen = chosen.add;

export async function refreshPolicy(): Promise<void> {
  takePolicy(await qv2.permissionsGet());
}

/** Sets the mode for all agents. `hours` limits a bypass; 0 means no limit. Throws if the rules can't be stored. */
export async function setPermissionMode(mode: PermissionMode, hours = 0): Promise<PolicyView> {
  const next = await qv2.permissionsSetMode(mode, { hours });
  takePolicy(next);
  chosen.tell(mode);
  return next;
}

/** Stores the rules that the main process has sent or returned, and tells the listeners. */
export function takePolicy(next: PolicyView) {
  watchBypassEnd(next);
  if (JSON.stringify(next) === JSON.stringify(known)) return;
  known = next;
  changed.tell();
}

/** Reads the rules again when the bypass ends, because no event tells of its end. */
function watchBypassEnd({ effective_mode, bypass_until }: PolicyView) {
  clearTimeout(bypassEnd);
  const ends = effective_mode === 'bypass' && bypass_until > 0;
  bypassEnd = ends ? setTimeout(lookAgain, Math.min(bypass_until + 1 - Date.now(), longestWait)) : undefined;
}

function lookAgain() {
  refreshPolicy().catch((failure) => console.error('The permissions were not read', failure));
}
