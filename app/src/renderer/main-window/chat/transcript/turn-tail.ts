import { paintOrder } from '../../ground/place/index.ts';

/**
 * Features that draw between or in the rows, called in this order whenever rows have changed. Messages far out of sight
 * have no row: a feature counts messages with `messages()`, draws on `rows()`, and gets a row back with `bringBack`.
 */
export const besideRows = paintOrder<void>()('steps', 'chapters', 'turnChips', 'failedTurns');

/** Features that draw in `tail`, below the last row, called in this order after `besideRows`. */
export const turnTail = paintOrder<{ tail: HTMLElement }>()(
  'closedPlan',
  'planCopy',
  'newestAnswer',
  'nextStep',
);
