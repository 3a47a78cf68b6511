// What the owner began in a place that they have left by now, and that failed there.
import { isolated } from '../words/isolated.ts';
import { tf } from '../words/lookup.ts';
import { failuresTold, toast } from './toast.ts';

let inPlaces = 0;
const told = () => failuresTold() + inPlaces;

/** The owner has come back, and reads there of the failure that was just heard of. */
export const saidInItsPlace = () => void inPlaces++;

export const unfinishedText = (place: string, why: string) =>
  tf('screen_left_unfinished', { name: isolated(place), why });

/** Unless the place's own code still says it, which may hear of the failure after us. */
export function tellUnfinished(place: string, why: string) {
  const before = told();
  setTimeout(() => {
    if (told() > before) return;
    toast(unfinishedText(place, why), 'error');
  });
}

/** The same where another tab covers by now the line that says it. */
export function tellIfCovered(line: HTMLElement) {
  const [tab] = line.closest('[role=tabpanel][hidden]')?.ariaLabelledByElements ?? [];
  if (tab) tellUnfinished(tab.textContent, line.textContent);
}
