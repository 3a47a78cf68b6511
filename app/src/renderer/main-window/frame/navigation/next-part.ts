// F6 moves the focus to the next part of the window, such as a list or a toolbar. If a separate page, such as the live
// team, lies over a part of this page, the main process (`shell/`) handles the first F6 and moves the focus to that
// page.
import { goToNewestMessage } from '../../chat/transcript/index.ts';
import { isPageInSight, topOverlay } from '../../ground/layout/index.ts';
import { $ } from '../../../shared/element.ts';

const PART = `header, aside, nav, section, fieldset, form, dialog, #view-main > *,
  [role=group], [role=toolbar], [role=tablist], [role=tabpanel]`;
const TRANSCRIPT = '.transcript';
const STOP = 'a[href], button, input, select, textarea, summary, [tabindex]';

export function startNextPart() {
  /** True if the focus has just returned from a page that lies over this one: the next F6 must not lead back there. */
  let hasLeftPage = false;
  let isPressing = false;
  const pointer = (type: string, isDown: boolean) =>
    addEventListener(type, () => (isPressing = isDown) && (hasLeftPage = false), { capture: true });
  pointer('pointerdown', true);
  pointer('pointerup', false);
  addEventListener('focus', () => (hasLeftPage = !isPressing && isPageInSight()));

  document.addEventListener('keydown', (event) => {
    const { key, shiftKey } = event;
    if (key !== 'F6') {
      if (key !== 'Shift') hasLeftPage = false;
    } else if (!event.defaultPrevented && (shiftKey || hasLeftPage || !isPageInSight())) {
      event.preventDefault();
      goOn(shiftKey);
    }
  });
}

/** Focuses the first control of the next part, or of the previous one. Wraps around at both ends. */
function goOn(isBack: boolean) {
  const whole = topOverlay() ?? $('view-main');
  const focused = document.activeElement ?? whole;
  const way = isBack ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  const stops = [...whole.querySelectorAll<HTMLElement | SVGElement>(STOP)].filter(isStop);
  const others = stops.filter((stop) => partOf(stop) !== partOf(focused));
  const beyond = others.filter((stop) => focused.compareDocumentPosition(stop) & way);
  const there = beyond.length ? beyond : others;
  const part = partOf(there.at(-1) ?? whole);
  const first = isBack ? there.findLastIndex((stop) => partOf(stop) !== part) + 1 : 0;
  const transcript = there[first]?.closest<HTMLElement>(TRANSCRIPT);
  if (!transcript || !goToNewestMessage(transcript)) there[first]?.focus();
}

/** The part of the window that a control belongs to. A conversation is one part, whatever its messages contain. */
const partOf = (control: Element) => control.closest(TRANSCRIPT) ?? control.parentElement?.closest(PART);

const isStop = (control: HTMLElement | SVGElement) =>
  control.tabIndex >= 0 &&
  !control.matches(':disabled') &&
  !control.closest('[inert]') &&
  control.checkVisibility({ visibilityProperty: true });
