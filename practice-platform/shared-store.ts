// Opens stores that several areas share and that need the `ground` (`ground.ts`), which every area gets when it is
// opened. For a store that doesn't need it, use `ground.shared`.
import type { Ground } from './ground.ts';

/** `const callsOf = sharedStore(openCalls)`: `callsOf(ground)` is the same store for every area until a reset. */
export function sharedStore<Store>(open: (ground: Ground) => Store) {
  const place = (): { store?: Store } => ({});
  return (ground: Ground): Store => (ground.shared(place).store ??= open(ground));
}
