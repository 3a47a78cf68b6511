// A store of several areas that stands on the ground itself. What needs nothing is `ground.shared(openStore)` alone.
import type { Ground } from './ground.ts';

/** `const callsOf = sharedStore(openCalls)`: every area that asks gets the same one, until the next reset. */
export function sharedStore<Store>(open: (ground: Ground) => Store) {
  const place = (): { store?: Store } => ({});
  return (ground: Ground): Store => (ground.shared(place).store ??= open(ground));
}
