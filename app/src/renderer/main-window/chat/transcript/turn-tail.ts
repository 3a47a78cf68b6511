import { paintOrder } from '../../ground/place/index.ts';

/**
 * Steps that draw between or in the rows, whenever rows have changed. Messages far out of sight have no row: a step
 * counts them with `messages()`, draws on `rows()` and leads to one with `bringBack`.
 */
export const besideRows = paintOrder<void>()('steps', 'chapters', 'turnChips', 'failedTurns');

/** Steps that draw the end of the newest turn in `tail`, below the last row, after `besideRows`. */
export const turnTail = paintOrder<{ tail: HTMLElement }>()(
  'closedPlan',
  'planCopy',
  'newestAnswer',
  'nextStep',
);
