// A message that the platform didn't accept returns to the text box in which it was written. Sending it again from this
// box uses the same id, even after the page was reloaded, until the box has been emptied.
import { storeChoice, storedList } from '../../shared/stored-choices.ts';

const KEY = 'agentsLive.cameBack';

/** Ids of returned messages by `place`, a name for the text box: for the box of an agent, the agent's id. */
const all = new Map(storedList<[string, string]>(KEY));

const store = () => storeChoice(KEY, all.size ? JSON.stringify([...all]) : null);

export function noteReturned(place: string, id: string) {
  all.set(place, id);
  store();
}

/** Forgets the returned message at `place`, so that the next text written at this place is a new message. */
export function forgetReturned(place: string) {
  if (all.delete(place)) store();
}

/** The id for sending the text at `place`: the id of a returned message, else a new one. */
export function takeMessageId(place: string): string {
  const id = all.get(place) ?? crypto.randomUUID();
  forgetReturned(place);
  return id;
}
