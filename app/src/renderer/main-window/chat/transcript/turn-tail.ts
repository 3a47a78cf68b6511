import { paintOrder } from '../../ground/place/index.ts';

/**
 * What closes the newest turn of the open conversation. `tail` stands under the last row and is emptied before every
 * paint; a step puts into it what it has to show now. It is painted whenever the rows have changed, so the first steps
 * look after what stands between them.
 */
export const turnTail = paintOrder<{ tail: HTMLElement }>()(
  'steps',
  'chapters',
  'turnChips',
  'failedTurns',
  'closedPlan',
  'planCopy',
  'newestAnswer',
  'nextStep',
);
