// Tells the owner that a change, which was shown as done, has been refused.
import { ownerWaits } from '../shared/owner-waits.ts';
import { friendlyError } from '../words/failure-sentences.ts';
import { alertDialog } from './dialogs.ts';
import { reportLateFailure } from './late-failures.ts';

/**
 * Call this when the change is sent, and call the returned function if the change fails. It tells the owner in a
 * dialog, or in a toast if the owner has gone on meanwhile, since the next keys would go to the dialog. `place` names
 * where the owner made the change.
 */
export function refusalOf(place: () => string) {
  const hasWaited = ownerWaits();
  return async (failure: unknown, title: () => string, hint = () => '') => {
    const body = () => `${friendlyError(failure)} ${hint()}`.trim();
    if (hasWaited()) await alertDialog({ title, body });
    else reportLateFailure(place(), body(), failure);
  };
}
