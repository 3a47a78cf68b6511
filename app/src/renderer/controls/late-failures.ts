// Reports a failure of something that the owner started in a screen or dialog that they have left since. Several
// functions may catch the same error. Each throws it on, or wraps it as `cause`, so that the owner is told only once.
import { inOwnDirection } from '../words/isolate.ts';
import { tf } from '../words/lookup.ts';
import { toast } from './toast.ts';

/** A toast's text for each thrown error, to be shown in a moment. Deleted if the error is shown where it happened. */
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

/** Shows a toast in a moment, unless `shownInItsPlace` is called before. Each failure is reported only once. */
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

/** Shows a failure as a toast, unless `reportLateFailure` has already shown one for it. */
export function toastFailure(failure: unknown, text: string, ms?: number) {
  shownInItsPlace(failure);
  if (!told.has(Object(originOf(failure)))) toast(text, 'error', ms);
}
