/** Finds out whether an owner is signed in, and who. */
import { inTime } from '../foundation/in-time.ts';
import { readAccount } from '../platform/account-cards.ts';
import type { PlatformError } from '../platform/client.ts';
import { buildView } from '../settings/build-identity.ts';
import { loadSessionSecret, secretStorageMode } from '../settings/session-secret.ts';
import { configForPages, loadConfig } from '../settings/settings-record.ts';
import type { Account, SessionState } from '../shared/records/basics.ts';
import { ANSWER_LIMIT, settleDevice } from './device-registration.ts';
import { changeSession, startServices, stopServices } from './session-services.ts';

/** Whether the owner is signed in. Never fails. Keeps the stored session even if the platform doesn't confirm it. */
export async function sessionState(): Promise<SessionState> {
  const secret = loadSessionSecret();
  if (!secret) return { connected: false };
  const state = await confirm(secret).catch(({ status = 0 }: PlatformError): SessionState => ({
    connected: false,
    stale: status === 401,
    unreachable: status === 0 || status >= 500 || status === 429,
  }));
  // if the session has changed meanwhile, the answer was about the old one
  return loadSessionSecret() === secret ? state : sessionState();
}

async function confirm(secret: string): Promise<SessionState> {
  // the time limit isn't given to the call itself, since such a call wouldn't use the early answer (`early-answers.ts`)
  const user = await inTime(ANSWER_LIMIT, readAccount());
  if (!user) throw new Error('the platform did not answer in time');
  await changeSession(async () => {
    if (loadSessionSecret() === secret) await completeSignIn(user);
  });
  const config = configForPages();
  return {
    connected: true,
    user,
    config,
    device: { id: config.device_id ?? '', revoked: Boolean(config.device_revoked) },
    build: buildView(),
    secret_storage: secretStorageMode(),
  };
}

/** Completes a sign-in that was interrupted after its session was stored. */
async function completeSignIn(user: Account) {
  if (user.id && String(user.id) !== loadConfig().owner_id) {
    await stopServices('signing_in');
    await settleDevice(user);
  }
  startServices();
}
