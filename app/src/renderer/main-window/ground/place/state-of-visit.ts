import { visitOf, type Scope } from './open-place.ts';

/**
 * State that lasts for one visit to a business, agent or conversation. The next visit starts with a new value. Code
 * that writes late still has the old value, which is no longer read.
 */
export function stateOfVisit<Value>(scope: Scope, make: () => Value): () => Value {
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
