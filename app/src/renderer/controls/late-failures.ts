// Reports a failure of something that the owner started in a place that they have left since.
import { inOwnDirection } from '../words/isolate.ts';
import { tf } from '../words/lookup.ts';
import { onErrorToast, toast } from './toast.ts';

interface Report {
  text: string;
  /** What the failed call threw, if the report comes from the code that made the call. */
  thrown?: unknown;
}

/** The reports of this moment, which nobody else has shown. The newest one is about the failure being handled now. */
const reports: Report[] = [];

/** Call it when the owner has returned to the place and sees the failure there: no toast is needed then. */
export const shownInItsPlace = () => void reports.pop();

export const lateFailureText = (place: string, why: string) =>
  tf('screen_left_unfinished', { name: inOwnDirection(place), why });

/**
 * Shows a toast, unless the place's own code shows one for the same failure within the same moment. Several layers may
 * report a failure, and the first one counts. Only a call that has `thrown` something else is another failure.
 */
export function reportLateFailure(place: string, why: string, thrown?: unknown) {
  const latest = reports.at(-1);
  if (latest && (thrown === undefined || thrown === latest.thrown)) return;
  reports.push({ text: lateFailureText(place, why), thrown });
  if (latest) return;
  const stop = onErrorToast(shownInItsPlace);
  setTimeout(() => {
    stop();
    for (const text of new Set(reports.splice(0).map((one) => one.text))) toast(text, 'error');
  });
}

/** Reports the error if its line is in a tab that isn't selected. */
export function reportIfCovered(line: HTMLElement) {
  const [tab] = line.closest('[role=tabpanel][hidden]')?.ariaLabelledByElements ?? [];
  if (tab) reportLateFailure(tab.textContent, line.textContent);
}
