// How far the business has come with what a caller asked for. Requests and leads share the words, each in its own order.
import type { Speech } from '../../runtime/index.ts';

export type RequestStatus = 'new' | 'in_progress' | 'qualified' | 'won' | 'lost' | 'done';

export const REQUEST_STATUSES: RequestStatus[] = ['new', 'in_progress', 'done', 'qualified', 'won', 'lost'];
export const LEAD_STAGES: RequestStatus[] = ['new', 'in_progress', 'qualified', 'won', 'lost', 'done'];

export const statusWords = (say: Speech['say']): Record<RequestStatus, string> => ({
  new: say('New'),
  in_progress: say('In progress'),
  qualified: say('Qualified'),
  won: say('Won'),
  lost: say('Lost'),
  done: say('Done'),
});

/** One that isn't known shows as it came. */
export const statusWord = (say: Speech['say'], status: string): string =>
  (statusWords(say) as Record<string, string>)[status] ?? status;
