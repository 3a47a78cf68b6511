import type { Speech } from '../../runtime/index.ts';
import { errorCode, phoneCodeText } from '../errors.ts';

/** Why reading failed. If the reason is unknown, returns `what`, a sentence that says what couldn't be read. */
export function readErrorText(failure: unknown, what: string, say: Speech['say']): string {
  const { status } = Object(failure) as { status?: number };
  return phoneCodeText(errorCode(failure), say) || phoneCodeText(`http_${status}`, say) || what;
}
