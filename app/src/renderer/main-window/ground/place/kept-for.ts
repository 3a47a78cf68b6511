import { visitOf, type Scope } from './open-place.ts';

/**
 * State that ends by itself: made anew with every visit of its scope. Whoever writes late still holds the old value,
 * which nobody reads any more.
 */
export function keptFor<Value>(scope: Scope, make: () => Value): () => Value {
  let visit = -1;
  let value: Value;
  return () => {
    if (visit !== visitOf(scope)) {
      visit = visitOf(scope);
      value = make();
    }
    return value;
  };
}
