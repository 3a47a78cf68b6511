import type { Speech } from '../../runtime/index.ts';
import { errorCode, phoneCodeText } from '../errors.ts';

/** Why reading failed. If that is unknown, `what`, which is the sentence that says what is missing. */
export function readErrorText(failure: unknown, what: string, say: Speech['say']): string {
  const { status } = Object(failure) as { status?: number };
  return phoneCodeText(errorCode(failure), say) || phoneCodeText(`http_${status}`, say) || what;
}
