import { paintOrder } from '../../ground/place/index.ts';

/**
 * What belongs to rows and is shown between or in them. It is painted whenever rows were added, changed or removed.
 * Messages far out of sight have no row: a step counts them with `messages()`, draws on `rows()` and leads to one with
 * `bringBack`.
 */
export const besideRows = paintOrder<void>()('steps', 'chapters', 'turnChips', 'failedTurns');

/**
 * What ends the newest turn of the open conversation. `tail` is below the last row and emptied before every paint. Each
 * step adds what it has to show. It is painted after `besideRows`, whenever the conversation has changed.
 */
export const turnTail = paintOrder<{ tail: HTMLElement }>()(
  'closedPlan',
  'planCopy',
  'newestAnswer',
  'nextStep',
);
