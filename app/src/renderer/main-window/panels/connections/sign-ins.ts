// Sign-ins started from the catalogue, by service. They go on when dialog or panel close. Draws nothing.
import type { OAuthAttempt } from '../../../../shared/records/connection.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { failedBecause } from '../../../words/failure-sentences.ts';
import { cancelSignIn, checkSignIn, isUnderWay, signInWords, whenConnected } from '../../chat/cards/index.ts';
import { stateOfVisit } from '../../ground/place/index.ts';
import { t } from './words.ts';

interface SignIn {
  isStarting?: boolean;
  /** The id of the sign-in, set while the owner signs in in the browser. */
  attemptId?: string;
  /** The text about the progress or the result. */
  words?: () => string;
  isBad?: boolean;
}

const signIns = stateOfVisit('business', () => new Map<string, SignIn>());
const changed = listeners();
const connected = listeners();

export const onSignIns = changed.add;
export const onConnected = connected.add;

export const signInAt = (provider: string): SignIn => signIns().get(provider) ?? {};

export async function startSignInAt(provider: string, service: string, input: string) {
  if (isRunning(provider)) return;
  const held = signIns();

  function follow(attempt: OAuthAttempt) {
    const { attempt_id: attemptId, status } = attempt;
    const words = () => signInWords(attempt, service);
    if (isUnderWay(attempt)) {
      whenConnected(attemptId, follow, follow);
      return set(provider, { attemptId, words }, held);
    }
    set(provider, { words, isBad: status === 'open_failed' || status === 'timeout' }, held);
    if (status === 'connected') connected.tell();
  }

  set(provider, { isStarting: true });
  try {
    follow(await qv2OfOpenBusiness().connectOauth(provider, input));
  } catch (failure) {
    set(provider, { words: () => failedBecause(`${t('connect_failed')}:`, failure), isBad: true }, held);
  }
}

export async function checkSignInAt(provider: string) {
  const { attemptId = '' } = signInAt(provider);
  await checkSignIn(attemptId);
  if (signInAt(provider).attemptId === attemptId)
    set(provider, { attemptId, words: () => t('connect_not_yet') });
}

export async function cancelSignInAt(provider: string) {
  const { attemptId = '' } = signInAt(provider);
  await cancelSignIn(attemptId);
  // removes the sign-in here, because the main process reports no end for a sign-in that it no longer knows
  if (signInAt(provider).attemptId === attemptId) set(provider, {});
}

/** Removes the result of an earlier sign-in. */
export function forgetOutcome(provider: string) {
  if (!isRunning(provider)) set(provider, {});
}

function isRunning(provider: string) {
  const { isStarting, attemptId } = signInAt(provider);
  return Boolean(isStarting || attemptId);
}

function set(provider: string, signIn: SignIn, held = signIns()) {
  held.set(provider, signIn);
  changed.tell();
}
