// The pictures that went along with a message. The platform's list tells what was seen in them, but not how to send them
// again, also not to a later start.
import { onAccountEnd } from '../../../shared/account.ts';
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';

const KEY = 'qv.sentPictures';
const MOST = 100;

/** By the mark of the whole message, in which each picture is described. */
let sent: Map<string, string[]> | undefined;

export function startSentPictures() {
  onAccountEnd(() => storeChoice(KEY, null));
}

function known() {
  return (sent ??= new Map(stored()));
}

function stored(): [string, string[]][] {
  try {
    return JSON.parse(storedChoice(KEY) ?? '[]') as [string, string[]][];
  } catch {
    return [];
  }
}

/** The message itself isn't stored a second time. */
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

/** Of a message that is sent again as it was. */
export const picturesSentWith = (message: string) => known().get(markOf(message)) ?? [];
