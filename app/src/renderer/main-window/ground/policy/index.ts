// The window's one copy of the owner's rules for this computer. The main process decides; every view of the mode reads here.
import type { PermissionMode, PolicyView } from '../../../../shared/records/permission.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { whenSignedIn } from '../sign-in/index.ts';

/** A timer overflows beyond 24 days; an earlier look simply sets the next one. */
const longestWait = 24 * 3_600_000;

const changed = listeners();
let known: PolicyView | null = null;
let bypassEnd: ReturnType<typeof setTimeout> | undefined;

export function startPolicy() {
  qv2.onPermissionsChanged(takePolicy);
  whenSignedIn(lookAgain, { wait: false });
  // timers stand still while the computer sleeps
  window.addEventListener('focus', () => bypassEnd !== undefined && lookAgain());
}

/** Null until it has been read. */
export const policy = (): Readonly<PolicyView> | null => known;

export const permissionMode = (): PermissionMode => known?.effective_mode ?? 'ask';

/** Told after every change, whoever made it, and when a bypass runs out. The answer ends the listening. */
export const onPolicyChanged = changed.add;

export async function refreshPolicy(): Promise<void> {
  takePolicy(await qv2.permissionsGet());
}

/** For all agents. Only a bypass ends after `hours`; without them it lasts. Fails when the policy can't be written. */
export async function setPermissionMode(mode: PermissionMode, hours = 0): Promise<void> {
  takePolicy(await qv2.permissionsSetMode(mode, { hours }));
}

/** For the answer of any other change. */
export function takePolicy(next: PolicyView) {
  watchBypassEnd(next);
  if (JSON.stringify(next) === JSON.stringify(known)) return;
  known = next;
  changed.tell();
}

/** Nobody tells when a bypass runs out. */
function watchBypassEnd({ effective_mode, bypass_until }: PolicyView) {
  clearTimeout(bypassEnd);
  const ends = effective_mode === 'bypass' && bypass_until > 0;
  bypassEnd = ends ? setTimeout(lookAgain, Math.min(bypass_until + 1 - Date.now(), longestWait)) : undefined;
}

function lookAgain() {
  refreshPolicy().catch((failure) => console.error('The permissions were not read', failure));
}
