// The places and commands that one feature offers and any other may lead to. Nothing is shown that leads nowhere: a row,
// a link or a shortcut exists once its destination is offered.
import type { DestinationId } from '../../../commands.ts';
import { listeners } from '../../../shared/listeners.ts';

const offers = new Map<DestinationId, () => unknown>();
const offered = listeners<DestinationId>();

export const destinations = {
  /** A button of the page that has this id shows from now on, and its click leads there too. */
  offer(id: DestinationId, open: () => unknown) {
    if (offers.has(id)) throw new Error(`The destination "${id}" is offered twice`);
    offers.set(id, open);
    const button = document.getElementById(id);
    if (button) {
      button.hidden = false;
      button.onclick = () => void destinations.go(id);
    }
    offered.tell(id);
  },

  has: (id: DestinationId) => offers.has(id),

  /** Nothing happens when it isn't offered. The answer is for whoever wants to wait, or to tell a failure. */
  go: (id: DestinationId): unknown => offers.get(id)?.(),

  /** For a row that is no button, or is left out, while it would lead nowhere. */
  wayTo: (id: DestinationId): (() => unknown) | undefined =>
    offers.has(id) ? () => destinations.go(id) : undefined,

  /** For what is built before everything has been offered. */
  onOffered: offered.add,
};
