// The pictures that went along with a message. The platform's list tells what was seen in them, but not how to send them
// again.
import { onAccountEnd } from '../../../shared/account.ts';

const MOST = 100;

/** By the whole text of the message, in which each picture is described. */
const sent = new Map<string, string[]>();

export function notePictures(message: string, imageRefs: string[] = []) {
  if (!imageRefs.length) return;
  if (!sent.size) onAccountEnd(() => sent.clear());
  sent.set(message.trim(), imageRefs);
  const [oldest = ''] = sent.keys();
  if (sent.size > MOST) sent.delete(oldest);
}

/** Of a message that is sent again as it was. */
export const picturesSentWith = (message: string) => sent.get(message.trim()) ?? [];
