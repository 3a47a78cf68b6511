// What the owner began in a place that they have left by now, and that failed there.
import { isolated } from '../words/isolated.ts';
import { tf } from '../words/lookup.ts';
import { failuresTold, toast } from './toast.ts';

/** Unless the place's own code still says it, which may hear of the failure after us. */
export function tellUnfinished(place: string, why: string) {
  const before = failuresTold();
  setTimeout(() => {
    if (failuresTold() > before) return;
    toast(tf('screen_left_unfinished', { name: isolated(place), why }), 'error');
  });
}
