// The plan for the owner's request. It is dropped as soon as the board shows work on the request.
interface PlanPart {
  title: string;
  kind: string;
}

export interface Plan {
  /** When the request was sent. */
  at: number;
  /** The agent manager's first words on the request. */
  text: string;
  /** The step that is being done for the request. */
  step: string;
  /** Whether agents have taken on the request, or it was split into parts. */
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
    /** Changes the plan. Does nothing if there is no plan any more. */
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
