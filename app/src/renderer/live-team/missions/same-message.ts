// A message that wasn't accepted has its words in a box again. Sent from there once more it is the same one: it keeps its id,
// also on the next page, until nothing is left of it there.
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';

const KEY = 'agentsLive.cameBack';

/** By place: an agent's own box has the agent's id. */
const all = new Map<string, string>(stored());

function stored(): [string, string][] {
  try {
    return JSON.parse(storedChoice(KEY) ?? '[]');
  } catch {
    return []; // of another version
  }
}

const store = () => storeChoice(KEY, all.size ? JSON.stringify([...all]) : null);

export function messageIsAt(place: string, id: string) {
  all.set(place, id);
  store();
}

/** What is written there from now on is another one. */
export function nothingIsAt(place: string) {
  if (all.delete(place)) store();
}

/** The id with which what stands there leaves. */
export function takeMessageAt(place: string): string {
  const id = all.get(place) ?? crypto.randomUUID();
  nothingIsAt(place);
  return id;
}
