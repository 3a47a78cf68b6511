// The platform wanted a new sign-in. What says so stops saying it once the owner has signed in.
import { MARK, messageOf } from '../../shared/error-mark.ts';
import { listeners } from './listeners.ts';

const signedIn = listeners();

export const tellSignedIn = () => signedIn.tell();

/** `end` takes back the sentence that this failure was told with, if all it needed was a sign-in. */
export function untilSignedIn(failure: unknown, end: () => void) {
  const { status = MARK.exec(messageOf(failure))?.[1] } = Object(failure) as { status?: unknown };
  if (Number(status) !== 401) return;
  const stop = signedIn.add(() => {
    stop();
    end();
  });
}
