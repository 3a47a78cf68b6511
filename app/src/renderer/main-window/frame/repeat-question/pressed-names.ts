// Remembers the labels of buttons pressed lately, so that a later question can name the button.
import { onPress } from '../../../shared/presses.ts';

const MOST = 50;
/** The most time between a press and the request that it causes. */
const SOON_MS = 5000;

const presses: { at: number; name: string }[] = [];

export function followPresses() {
  // Enter in a field is reported without a control: the request then comes from the field, not from a button
  onPress((control) => {
    presses.push({ at: Date.now(), name: control ? nameOf(control) : '' });
    if (presses.length > MOST) presses.shift();
  });
}

/** The label of a button. `innerText` is slow, and only needed to put spaces between the parts of a button. */
const nameOf = (control: HTMLElement) =>
  (control.ariaLabel || (control.childElementCount ? control.innerText : control.textContent))
    .replace(/\s+/g, ' ')
    .trim();

/** The label of the button that caused a request sent at `time`; empty if there was none or it has no usable label. */
export function pressBefore(time: number): string {
  const last = presses.findLast(({ at }) => at <= time);
  return last && time - last.at < SOON_MS && last.name.length <= 60 ? last.name : '';
}
