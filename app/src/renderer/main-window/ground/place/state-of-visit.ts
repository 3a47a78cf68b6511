import { visitOf, type Scope } from './open-place.ts';

/** A value for one visit to a business, agent or conversation. The next visit gets a new one; late changes are lost. */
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
