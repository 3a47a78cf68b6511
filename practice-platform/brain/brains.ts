// All Business Brains (libraries of notebooks) by their scope, such as "user_brain:owner-dana". Each call names its
// scope.
import { readyBrain } from './ready-brain.ts';
import type { Brain } from './records.ts';

export type Brains = ReturnType<typeof openBrains>;

/** The areas of the practice platform call `shared(openBrains)`, so that all of them use the same brains. */
export function openBrains() {
  const brains = new Map<string, Brain>();
  return {
    brainOf(scope: string): Brain {
      const nothing: Brain = { notebooks: [], folders: [], bin: [], access: [], webhooks: [] };
      const brain = brains.get(scope) ?? (scope === 'user_brain:owner-dana' ? readyBrain() : nothing);
      brains.set(scope, brain);
      return brain;
    },
    all: () => [...brains.values()],
  };
}
