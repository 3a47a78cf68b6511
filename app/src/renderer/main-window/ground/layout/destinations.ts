// Places and commands that one feature offers and any other may open. A row, link or shortcut appears only once its
// destination is offered, so none of them leads nowhere.
import type { DestinationId } from '../../../commands.ts';
import { listeners } from '../../../shared/listeners.ts';

const offers = new Map<DestinationId, () => unknown>();
const offered = listeners<DestinationId>();

export const destinations = {
  /** If the page has a button with this id, it becomes visible and opens the destination. */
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

  /** Does nothing if the destination isn't offered. Returns the result, to wait for it or to report a failure. */
  go: (id: DestinationId): unknown => offers.get(id)?.(),

  /** Undefined if the destination isn't offered: the row is then left out, or isn't a button. */
  wayTo: (id: DestinationId): (() => unknown) | undefined =>
    offers.has(id) ? () => destinations.go(id) : undefined,

  /** Called with each destination that is offered. For views that are built before that. */
  onOffered: offered.add,
};
