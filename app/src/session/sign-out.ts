/** Signs out: stops everything that runs for the owner, tells the platform, and removes the account's data. */
import { tellWindow } from '../foundation/event-hub.ts';
import { answersInTime } from '../platform/change-register.ts';
import { api } from '../platform/client.ts';
import { clearSession } from '../settings/session-secret.ts';
import { loadConfig, saveConfig } from '../settings/settings-record.ts';
import { segment } from '../shared/platform-path.ts';
import type { SessionEnded } from '../shared/records/basics.ts';
import { endAccount } from './account-end.ts';
import { ANSWER_LIMIT } from './device-registration.ts';
import { changeSession, stopServices } from './session-services.ts';
import { cancelSignIn } from './sign-in-attempt.ts';

export function signOut(): Promise<{ ok: true } & SessionEnded> {
  cancelSignIn();
  return changeSession(async () => {
    await answersInTime();
    await stopServices('signed_out');
    // both calls need the session; even if the platform doesn't answer, the owner is signed out on this computer
    const device_revoked = await revokeDevice().catch(() => false);
    const logged_out = await post('/api/auth/logout').then(
      () => true,
      () => false,
    );
    clearSession();
    await endAccount();
    // these settings are emptied last: after a crash, the next sign-in notices the old owner and removes the rest
    saveConfig({ server_protocol_version: 0, connected_at: '', device_name: '', owner_id: '' });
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

const post = (route: string) => api('SET', route, undefined, { timeoutMs: ANSWER_LIMIT });
