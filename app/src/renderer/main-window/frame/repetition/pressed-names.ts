// What the owner has pressed lately, by the control's own words, to remind them of it later.
import { onPress } from '../../../shared/presses.ts';

const MOST = 50;
/** From a press until its request leaves. */
const SOON_MS = 5000;

const presses: { at: number; name: string }[] = [];

export function followPresses() {
  // Enter sends what was typed, and then no button that was clicked before; one that it presses is clicked after it
  onPress((control) => {
    presses.push({ at: Date.now(), name: control ? nameOf(control) : '' });
    if (presses.length > MOST) presses.shift();
  });
}

/** As it is read: parts that stand apart have no space between them in the text. Only then is the slower way asked. */
const nameOf = (control: HTMLElement) =>
  (control.ariaLabel || (control.childElementCount ? control.innerText : control.textContent))
    .replace(/\s+/g, ' ')
    .trim();

/** What was pressed to send what left at that time; empty when nothing was, or it has no words. */
export function pressBefore(time: number): string {
  const last = presses.findLast(({ at }) => at <= time);
  return last && time - last.at < SOON_MS && last.name.length <= 60 ? last.name : '';
}
