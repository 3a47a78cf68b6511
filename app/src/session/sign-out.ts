/** Signing out: what ran for the owner ends, the platform is told, and nothing of the account stays here. */
import { tellWindow } from '../foundation/event-hub.ts';
import { clearJournal } from '../local-actions/journal.ts';
import { closeAvatarCalls } from '../pages/avatar-call.ts';
import { forgetPictures } from '../pages/page-pictures.ts';
import { clearPartitions } from '../pages/partitions.ts';
import { resetPlacedPages } from '../pages/placed-pages.ts';
import { resetPreview } from '../pages/preview.ts';
import { closeViewers } from '../pages/viewer-windows.ts';
import { endBypass } from '../permissions/policy-changes.ts';
import { api, apiBase } from '../platform/client.ts';
import { SESSION_COOKIE } from '../platform/request.ts';
import { clearSession } from '../settings/session-secret.ts';
import { loadConfig, saveConfig } from '../settings/settings-record.ts';
import { segment } from '../shared/platform-path.ts';
import type { SessionEnded } from '../shared/records.ts';
import { ownPartition, shell } from '../shell/index.ts';
import { ANSWER_LIMIT } from './device-registration.ts';
import { changeSession, stopServices } from './session-services.ts';
import { cancelSignIn } from './sign-in-attempt.ts';

export function signOut(): Promise<{ ok: true } & SessionEnded> {
  cancelSignIn();
  return changeSession(async () => {
    await stopServices('signed_out');
    // Both still carry the session. A platform that is away or refuses doesn't keep the owner signed in here.
    const device_revoked = await revokeDevice().catch(() => false);
    const logged_out = await post('/api/auth/logout').then(
      () => true,
      () => false,
    );
    clearSession();
    saveConfig({
      device_revoked: false,
      server_protocol_version: 0,
      connected_at: '',
      device_name: '',
      owner_id: '',
    });
    endBypass();
    clearJournal();
    await clearWebSessions();
    tellWindow('session:ended', { device_revoked, logged_out });
    return { ok: true, device_revoked, logged_out };
  });
}

async function revokeDevice(): Promise<boolean> {
  const { device_id } = loadConfig();
  if (!device_id) return false;
  await post(`/api/desktop/devices/${segment(device_id)}/revoke`);
  return true;
}

const post = (route: string) => api('POST', route, undefined, { timeoutMs: ANSWER_LIMIT });

/** What the session left with the pages. One step that fails doesn't stop the others. */
async function clearWebSessions() {
  // first, or they would write again; a viewer may have been opened while the platform was being told
  resetPreview();
  resetPlacedPages();
  forgetPictures();
  await Promise.all([closeViewers(), closeAvatarCalls()]);
  const pages = shell.partition(ownPartition);
  const { origin } = new URL(apiBase());
  await Promise.allSettled([
    pages.removeCookie(origin, SESSION_COOKIE),
    pages.clear(origin),
    clearPartitions(),
  ]);
}
