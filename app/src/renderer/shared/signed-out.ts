// Removes errors that asked for a new sign-in, once the owner has signed in.
import { MARK, messageOf } from '../../shared/error-mark.ts';
import { listeners } from './listeners.ts';

const signedIn = listeners();

export const tellSignedIn = () => signedIn.tell();

/** Calls `end` after the next sign-in, if `failure` only needed a sign-in. `end` should remove the error message. */
export function untilSignedIn(failure: unknown, end: () => void) {
  const { status = MARK.exec(messageOf(failure))?.[1] } = Object(failure) as { status?: unknown };
  if (Number(status) !== 401) return;
  const stop = signedIn.add(() => {
    stop();
    end();
  });
}
