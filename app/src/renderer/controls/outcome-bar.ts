// The bar for the line that says what came of a change in a long list or form. It stays in sight from any control that
// the owner may have pressed, far above or below it.
import './outcome-bar.css';
import { h } from '../shared/h.ts';
import { controlsUnderWay } from '../shared/under-way.ts';
import { uncover } from './uncovered-focus.ts';

/** Put it beside the list or form, in the same parent. It shows while any of `parts` isn't hidden. */
export const outcomeBar = (...parts: HTMLElement[]) => h('.outcome-bar', parts);

/** Call this when `line` shows a text: the pressed control whose outcome it tells doesn't stay under the bar. */
export function uncoverPressed(line: HTMLElement) {
  const view = line.closest('.outcome-bar')?.parentElement;
  if (view) controlsUnderWay(view).forEach(uncover);
}
