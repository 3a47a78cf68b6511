// Moving between messages with the keyboard. F6 leads to the newest message, or to a card below it. From that message,
// ↑ and ↓ lead to others, and Tab leads to the first button in the visible part of the message.
import { keysOf } from '../../../../shared/shortcut-keys.ts';
import { readOut } from '../../../shared/read-out.ts';

const STEP = '.msg, .approval-card';
/** Placeholders of rows that have left the page. The rows are drawn again when they come near the visible part. */
const AWAY = '.rows-away';
const CONTROL = 'a[href], button, summary';

export function stepsByKeys(scroller: HTMLElement) {
  /** Whether the focus came by the keyboard. Stored at that time, because any key makes `:focus-visible` match. */
  let isByKeys = false;
  scroller.addEventListener('focusin', ({ target }) => {
    isByKeys = (target as HTMLElement).matches(':focus-visible');
  });
  scroller.addEventListener('keydown', (event) => {
    const focused = event.target as HTMLElement;
    if (event.defaultPrevented || !isByKeys || !focused.matches(`${STEP}, ${CONTROL}`)) return;
    const next = nextOf(focused, keysOf(event), scroller);
    if (!next) return;
    event.preventDefault();
    if (next.matches(AWAY)) next.scrollIntoView({ block: keysOf(event) === '↑' ? 'end' : 'start' });
    else if (next.matches(STEP)) goTo(next, scroller);
    else next.focus();
  });
}

/** Focuses the newest message. False if there is no message. */
export function goToNewestMessage(scroller: HTMLElement): boolean {
  const newest = stepsIn(scroller).at(-1);
  if (newest) goTo(newest, scroller);
  return Boolean(newest);
}

function nextOf(focused: HTMLElement, keys: string, scroller: HTMLElement) {
  const steps = stepsIn(scroller);
  const at = steps.findIndex((step) => step.contains(focused));
  const isStep = steps[at] === focused;
  if (keys === '↓') return steps[at + 1];
  if (keys === '↑') return steps[isStep ? at - 1 : at];
  if (keys !== 'Tab' || !isStep) return undefined;
  const { top } = scroller.getBoundingClientRect();
  if (focused.getBoundingClientRect().top >= top) return undefined;
  return [...focused.querySelectorAll<HTMLElement>(CONTROL)].find(
    (control) => control.getBoundingClientRect().top >= top,
  );
}

const stepsIn = (scroller: HTMLElement) =>
  [...scroller.querySelectorAll<HTMLElement>(`${STEP}, ${AWAY}`)].filter((step) => step.checkVisibility());

/** Focuses a message or card. A message higher than the view is shown from its beginning. */
function goTo(step: HTMLElement, { clientHeight }: HTMLElement) {
  step.tabIndex = -1;
  step.focus({ preventScroll: true });
  if (!step.ariaLabel) readOut(step.innerText);
  step.scrollIntoView({ block: step.offsetHeight > clientHeight ? 'start' : 'nearest' });
}
