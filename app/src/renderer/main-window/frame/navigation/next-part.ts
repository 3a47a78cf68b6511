// F6 leaves the part of the window that the owner is in, such as a list, a drawing or a group of choices: by Tab alone it
// would take as many presses as it has controls. Beside a placed page the shell leads there instead.
import { isPageInSight, topOverlay } from '../../ground/layout/index.ts';
import { $ } from '../../../shared/element.ts';

const PART =
  'header, aside, nav, section, fieldset, form, dialog, [role=group], [role=toolbar], [role=tabpanel], #view-main > *';
const STOP = 'a[href], button, input, select, textarea, summary, [tabindex]';

export function startNextPart() {
  document.addEventListener('keydown', (event) => {
    if (event.key !== 'F6' || event.defaultPrevented || isPageInSight()) return;
    event.preventDefault();
    leavePart(event.shiftKey);
  });
}

/** Round at both ends. */
function leavePart(goesBack: boolean) {
  const whole = topOverlay() ?? $('view-main');
  const part = document.activeElement?.parentElement?.closest(PART) ?? whole;
  const way = goesBack ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  const stops = [...whole.querySelectorAll<HTMLElement | SVGElement>(STOP)].filter(isStop);
  const beyond = stops.filter(
    (stop) => !part.contains(stop) && !stop.contains(part) && part.compareDocumentPosition(stop) & way,
  );
  const at = goesBack ? -1 : 0;
  (beyond.at(at) ?? stops.at(at))?.focus();
}

const isStop = (control: HTMLElement | SVGElement) =>
  control.tabIndex >= 0 &&
  !control.matches(':disabled') &&
  !control.closest('[inert]') &&
  control.checkVisibility({ visibilityProperty: true });
