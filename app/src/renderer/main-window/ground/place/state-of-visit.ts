import { visitOf, type Scope } from './open-place.ts';

/** State that lasts for one visit. The next starts with a new value; what is written late to the old one is lost. */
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
