// Reports a failure of something that the owner started in a place that they have left since. Several layers may learn
// of the same failure. Each layer passes on the error that was thrown, so that the failure is told only once.
import { inOwnDirection } from '../words/isolate.ts';
import { tf } from '../words/lookup.ts';
import { toast } from './toast.ts';

/** Texts of toasts that will be shown soon, by the thrown error. Removed if the owner sees the failure in its place. */
const reports = new Map<unknown, string>();
const told = new WeakSet<object>();

/** The error that was thrown first, if later code has wrapped it in another one. */
function originOf(failure: unknown): unknown {
  const { cause } = Object(failure) as { cause?: unknown };
  return cause === undefined ? failure : originOf(cause);
}

/** Call it when the owner sees the failure where it happened: no toast is needed then. */
export const shownInItsPlace = (failure: unknown) => void reports.delete(originOf(failure));

export const lateFailureText = (place: string, why: string) =>
  tf('screen_left_unfinished', { name: inOwnDirection(place), why });

/** Shows a toast, unless `shownInItsPlace` is called for the failure at once. Each failure is reported only once. */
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

/** Reports the error that `line` shows, if the line is in a hidden tab. `failure` is what was thrown, if anything. */
export function reportIfCovered(line: HTMLElement, failure?: unknown) {
  const [tab] = line.closest('[role=tabpanel][hidden]')?.ariaLabelledByElements ?? [];
  if (tab) reportLateFailure(tab.textContent, line.textContent, failure ?? line);
}

/** Shows a failure as a toast, unless `reportLateFailure` has already told the owner, who had left the place. */
export function toastFailure(failure: unknown, text: string, ms?: number) {
  shownInItsPlace(failure);
  if (!told.has(Object(originOf(failure)))) toast(text, 'error', ms);
}
