// Remembers which pictures were sent with a message, also across restarts, so that the message can be sent again with
// its pictures. The messages that the platform returns contain only descriptions of the pictures.
import { onAccountEnd } from '../../../shared/account.ts';
import { storeChoice, storedList } from '../../../shared/stored-choices.ts';

const KEY = 'qv.sentPictures';
const MOST = 100;

/**
 * The pictures sent with each message, by a hash of the message's text. This text includes a description of each
 * picture.
 */
let sent: Map<string, string[]> | undefined;

export function startSentPictures() {
  onAccountEnd(() => storeChoice(KEY, null));
}

function known() {
  return (sent ??= new Map(storedList<[string, string[]]>(KEY)));
}

/** A hash of the message, so that the message itself isn't stored a second time. */
function markOf(message: string): string {
  const text = message.trim();
  let [one, other] = [0, 1];
  for (let at = 0; at < text.length; at++) {
    one = Math.imul(one ^ text.charCodeAt(at), 2654435761);
    other = Math.imul(other ^ text.charCodeAt(at), 1597334677);
  }
  return [text.length, one, other].join();
}

export function notePictures(message: string, imageRefs: string[] = []) {
  if (!imageRefs.length) return;
  const all = known();
  all.delete(markOf(message));
  all.set(markOf(message), imageRefs);
  for (const oldest of [...all.keys()].slice(0, -MOST)) all.delete(oldest);
  storeChoice(KEY, JSON.stringify([...all]));
}

/** The pictures for a message that is sent again unchanged. */
export const picturesSentWith = (message: string) => known().get(markOf(message)) ?? [];
