// The order in which features may handle a key in the text box, because several of them use the same keys.
import { isComposing } from '../../../shared/keys.ts';

const order = ['suggestion', 'lists', 'send'] as const;

/** Returns true if the feature has handled the key. */
type KeyHandler = (event: KeyboardEvent) => boolean;

const handlers = new Map<(typeof order)[number], KeyHandler>();

export function onComposerKey(step: (typeof order)[number], handle: KeyHandler) {
  if (handlers.has(step)) throw new Error(`The composer's keys for "${step}" are handled twice`);
  handlers.set(step, handle);
}

export function handleComposerKey(event: KeyboardEvent) {
  if (isComposing(event)) return;
  if (!order.some((step) => handlers.get(step)?.(event))) return;
  event.preventDefault();
  event.stopPropagation();
}
