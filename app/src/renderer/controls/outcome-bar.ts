// A bar with the outcome of a change in a long list or form. It stays visible while the owner scrolls.
import './outcome-bar.css';
import { h } from '../shared/h.ts';
import { controlsUnderWay } from '../shared/under-way.ts';
import { uncover } from './uncovered-focus.ts';

/** Put it beside the list or form, in the same parent. It shows while any of `parts` isn't hidden. */
export const outcomeBar = (...parts: HTMLElement[]) => h('.outcome-bar', parts);

/** Scrolls the control that the owner pressed out from under the bar. Call this when the bar's `line` gets a text. */
export function uncoverPressed(line: HTMLElement) {
  const view = line.closest('.outcome-bar')?.parentElement;
  if (view) controlsUnderWay(view).forEach(uncover);
}
