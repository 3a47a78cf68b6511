// The request that is being organised, until agents are at work on it.
export interface PlanPart {
  title: string;
  kind: string;
}

export interface Plan {
  /** When the request left. */
  at: number;
  /** The receipt, or the first answer. */
  text: string;
  /** What is being done for it now. */
  step: string;
  /** Agents, or a plan of parts, took it. */
  hasTeam: boolean;
  parts: PlanPart[];
}

export type Plans = ReturnType<typeof openPlans>;

export function openPlans(changed: () => void) {
  let plan: Plan | undefined;
  return {
    now: () => plan,
    begin() {
      plan = { at: Date.now(), text: '', step: '', hasTeam: false, parts: [] };
    },
    /** Nothing once the request is no longer being organised. */
    change(changes: Partial<Plan>) {
      if (!plan) return;
      Object.assign(plan, changes);
      changed();
    },
    drop() {
      if (!plan) return;
      plan = undefined;
      changed();
    },
  };
}
