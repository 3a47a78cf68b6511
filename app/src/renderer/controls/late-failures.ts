// Reports a failure of something that the owner started in a place that they have left since. Several layers may learn
// of the same failure: it is told once, because each of them names what was thrown.
import { inOwnDirection } from '../words/isolate.ts';
import { tf } from '../words/lookup.ts';
import { toast } from './toast.ts';

/** What will be told, by what was thrown, unless the place's own code shows the failure first. */
const reports = new Map<unknown, string>();
const told = new WeakSet<object>();

/** What was thrown first, if the failure was put into other words since. */
function originOf(failure: unknown): unknown {
  const { cause } = Object(failure) as { cause?: unknown };
  return cause === undefined ? failure : originOf(cause);
}

/** Call it when the owner sees the failure in its place: no toast is needed then. */
export const shownInItsPlace = (failure: unknown) => void reports.delete(originOf(failure));

export const lateFailureText = (place: string, why: string) =>
  tf('screen_left_unfinished', { name: inOwnDirection(place), why });

/** Shows a toast, unless the place's own code shows the failure. The first report of a failure counts. */
export function reportLateFailure(place: string, why: string, failure: unknown) {
  const origin = originOf(failure);
  if (reports.has(origin) || told.has(Object(origin))) return;
  reports.set(origin, lateFailureText(place, why));
  if (reports.size === 1) setTimeout(tellAll);
}

function tellAll() {
  for (const text of new Set(reports.values())) toast(text, 'error');
  for (const origin of reports.keys()) told.add(Object(origin));
  reports.clear();
}

/** Reports the error if its line is in a tab that isn't selected. `failure` is what was thrown, if anything was. */
export function reportIfCovered(line: HTMLElement, failure?: unknown) {
  const [tab] = line.closest('[role=tabpanel][hidden]')?.ariaLabelledByElements ?? [];
  if (tab) reportLateFailure(tab.textContent, line.textContent, failure ?? line);
}

/** The place's own toast for a failure. The owner may have left, and been told already. */
export function toastFailure(failure: unknown, text: string, ms?: number) {
  shownInItsPlace(failure);
  if (!told.has(Object(originOf(failure)))) toast(text, 'error', ms);
}
