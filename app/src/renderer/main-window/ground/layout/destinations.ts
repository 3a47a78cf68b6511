// Places and commands that one feature offers and any other may open. A row, link or shortcut appears only once its
// destination is offered, so that it always leads somewhere.
import type { DestinationId } from '../../../commands.ts';
import { listeners } from '../../../shared/listeners.ts';

const offers = new Map<DestinationId, () => unknown>();
const offered = listeners<DestinationId>();

export const destinations = {
  /** Offers a destination. If the page has a button with this id, it is shown and leads there. */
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

  /** Opens a destination, if it is offered. Returns the result, to wait for it or to report a failure. */
  go: (id: DestinationId): unknown => offers.get(id)?.(),

  /** Returns a function that opens the destination. Undefined if it isn't offered, so that a row can be left out. */
  wayTo: (id: DestinationId): (() => unknown) | undefined =>
    offers.has(id) ? () => destinations.go(id) : undefined,

  /**
   * Adds a listener, called with each destination as it is offered. Needed by views that may be built before all
   * destinations are offered.
   */
  onOffered: offered.add,
};
