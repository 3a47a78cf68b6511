// One way back and forward through two views, each of which knows only its own history.
import type { PageHistory } from '../shell/index.ts';
import type { Side } from './partitions.ts';

export interface Step {
  side: Side;
  address: string;
  /** In its view's history; none once the view has forgotten it. */
  entry?: number;
}

const mostSteps = 50;

export function makeTrail() {
  let steps: Step[] = [];
  let at = -1;
  let replaces = false;

  return {
    has: (distance: -1 | 1) => steps[at + distance] !== undefined,

    /** Moves along the trail; whatever arrives next is taken for that step. */
    go(distance: -1 | 1): Step | undefined {
      const step = steps[at + distance];
      if (!step) return undefined;
      at += distance;
      replaces = true;
      return step;
    },

    /** Whether what arrives next takes the place of the current step. */
    nextReplaces(does: boolean) {
      replaces = does;
    },

    /** A view has moved. Only the one in front leaves a step. */
    moved(side: Side, { address, current, entries }: PageHistory, isInFront: boolean) {
      const forgotten = steps.filter(
        (step) => step.side === side && step.entry && !entries.includes(step.entry),
      );
      for (const step of forgotten) step.entry = undefined;
      if (!isInFront) return;

      const step = { side, address, entry: current };
      const known = steps.findIndex((one) => one.side === side && one.entry === current);
      const before = steps[at];
      if (known >= 0) at = known;
      else if (!before || !(replaces || forgotten.includes(before))) {
        steps = [...steps.slice(0, at + 1), step].slice(-mostSteps);
        at = steps.length - 1;
      }
      steps[at] = step;
      replaces = false;
    },
  };
}
