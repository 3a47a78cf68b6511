import { paintOrder } from '../place/index.ts';

/**
 * What closes the newest turn of the open conversation. `tail` stands under the last row and is emptied before every
 * paint; a step puts into it what it has to show now.
 */
export const turnTail = paintOrder<{ tail: HTMLElement }>()(
  'chapters',
  'turnChips',
  'closedPlan',
  'planCopy',
  'newestAnswer',
  'nextStep',
);
