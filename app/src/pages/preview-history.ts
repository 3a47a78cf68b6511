// The common history of the preview's two views, since each view knows only its own pages.
import type { PageHistory } from '../shell/index.ts';
import type { Side } from './partitions.ts';

export interface Step {
  side: Side;
  address: string;
  /** The id in the view's own history; missing if the view has dropped it. */
  entry?: number;
}

const mostSteps = 50;

export function makePreviewHistory() {
  let steps: Step[] = [];
  let at = -1;
  let replaces = false;

  return {
    has: (distance: -1 | 1) => steps[at + distance] !== undefined,

    /** Goes back or forward. The page that loads next belongs to that step. */
    go(distance: -1 | 1): Step | undefined {
      const step = steps[at + distance];
      if (!step) return undefined;
      at += distance;
      replaces = true;
      return step;
    },

    /** Sets whether the next page replaces the current step instead of adding one. */
    nextReplaces(does: boolean) {
      replaces = does;
    },

    /** Follows a change in a view's own history. Only the visible view adds a step. */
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
