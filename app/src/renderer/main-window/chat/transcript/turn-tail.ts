import { paintOrder } from '../../ground/place/index.ts';

/**
 * What is bound to rows and stands between or in them. It is painted whenever rows have come, changed or gone. Messages
 * far out of sight have no row: a step counts with `messages()`, draws on `rows()` and leads to one by `bringBack`.
 */
export const besideRows = paintOrder<void>()('steps', 'chapters', 'turnChips', 'failedTurns');

/**
 * What closes the newest turn of the open conversation. `tail` stands under the last row and is emptied before every
 * paint; a step puts into it what it has to show now. It is painted after what stands beside the rows, whenever the
 * conversation has changed.
 */
export const turnTail = paintOrder<{ tail: HTMLElement }>()(
  'closedPlan',
  'planCopy',
  'newestAnswer',
  'nextStep',
);
