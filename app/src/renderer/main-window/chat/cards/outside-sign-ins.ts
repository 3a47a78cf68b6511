// Sign-ins to outside services. Two sign-ins may run for the same service, so only their ids tell them apart.
import type { OAuthAttempt } from '../../../../shared/records/connection.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { t, tf } from '../../../words/lookup.ts';

type Hear = (attempt: OAuthAttempt) => void;

const changed = listeners<OAuthAttempt>();
const awaited = new Map<string, Hear>();

export function startOutsideSignIns() {
  qv2.onOAuthState(hear);
}

/** Adds a listener, called with every state of every sign-in. A state may be repeated. */
export const onSignIn = changed.add;

export const isUnderWay = ({ status }: OAuthAttempt) => status === 'opening' || status === 'waiting';

/** Calls `run` if the sign-in succeeds, else `otherwise`. A later call for the same sign-in replaces this one. */
export function whenConnected(attemptId: string, run: Hear, otherwise?: Hear) {
  awaited.set(attemptId, (attempt) => (attempt.status === 'connected' ? run : otherwise)?.(attempt));
}

/** Checks a sign-in that the owner says is done. If the check fails, the sign-in stays pending. */
export async function checkSignIn(attemptId: string) {
  const attempt = await qv2.oauthCheck(attemptId).catch(() => undefined);
  if (attempt && attempt.status !== 'unknown') hear(attempt);
}

export async function cancelSignIn(attemptId: string) {
  const attempt = await qv2.oauthCancel(attemptId);
  if (attempt.status !== 'unknown') hear(attempt);
}

/** The state of a sign-in as a sentence. `service` is used if the new account has no label. */
export function signInWords({ status, label, error }: OAuthAttempt, service: string): string {
  switch (status) {
    case 'opening':
    case 'waiting':
      return t('request_waiting_browser');
    case 'connected':
      return tf('request_connected', { label: label || service });
    case 'open_failed':
      return error ? `${t('request_open_failed')}: ${error}` : t('request_open_failed');
    case 'cancelled':
      return t('request_cancelled');
    case 'timeout':
      return t('request_timeout');
  }
}

function hear(attempt: OAuthAttempt) {
  changed.tell(attempt);
  if (isUnderWay(attempt)) return;
  const run = awaited.get(attempt.attempt_id);
  awaited.delete(attempt.attempt_id);
  run?.(attempt);
}
