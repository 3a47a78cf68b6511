// How far the business has come with a caller's request. Requests and leads share these words, each in its own order.
import type { Speech } from '../../runtime/index.ts';

type RequestStatus = 'new' | 'in_progress' | 'qualified' | 'won' | 'lost' | 'done';

export const REQUEST_STATUSES: RequestStatus[] = ['new', 'in_progress', 'done', 'qualified', 'won', 'lost'];
export const LEAD_STAGES: RequestStatus[] = ['new', 'in_progress', 'qualified', 'won', 'lost', 'done'];

type Speaking = Pick<Speech, 'say' | 't'>;

export const statusWords = ({ say, t }: Speaking): Record<RequestStatus, string> => ({
  new: say('New'),
  in_progress: say('In progress'),
  qualified: say('Qualified'),
  won: say('Won'),
  lost: say('Lost'),
  done: t('statusWords.done'),
});

/** The word for a status. An unknown status is shown as it came. */
export const statusWord = (speech: Speaking, status: string): string =>
  (statusWords(speech) as Record<string, string>)[status] ?? status;
