// Reports a failure of something that the owner started in a place that they have left since.
import { inOwnDirection } from '../words/isolate.ts';
import { tf } from '../words/lookup.ts';
import { failuresTold, toast } from './toast.ts';

let inPlaces = 0;
const told = () => failuresTold() + inPlaces;

/** Call it when the owner has returned to the place and sees the failure there: no toast is needed then. */
export const saidInItsPlace = () => void inPlaces++;

export const unfinishedText = (place: string, why: string) =>
  tf('screen_left_unfinished', { name: inOwnDirection(place), why });

/** Shows a toast, unless the place's own code reports the failure itself within the same moment. */
export function reportLateFailure(place: string, why: string) {
  const before = told();
  setTimeout(() => {
    if (told() > before) return;
    toast(unfinishedText(place, why), 'error');
  });
}

/** Shows a toast if the line with the error is in a tab that isn't selected. */
export function tellIfCovered(line: HTMLElement) {
  const [tab] = line.closest('[role=tabpanel][hidden]')?.ariaLabelledByElements ?? [];
  if (tab) reportLateFailure(tab.textContent, line.textContent);
}
