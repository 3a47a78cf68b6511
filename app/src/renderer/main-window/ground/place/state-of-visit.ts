import { visitOf, type Scope } from './open-place.ts';

/**
 * A value that belongs to one visit to a business, agent or conversation. The next visit gets a new value, so changes
 * that come after the visit has ended are lost.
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
