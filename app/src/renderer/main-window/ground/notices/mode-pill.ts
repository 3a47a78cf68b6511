// The button in the chat's head that shows the current permission mode, and the popover that changes it.
import { MODES } from '../../../../shared/records/permission.ts';
import { walkByArrows } from '../../../shared/arrow-keys.ts';
import { $, button, el } from '../../../shared/element.ts';
import { listeners } from '../../../shared/listeners.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t, tf } from '../../../words/lookup.ts';
import { destinations, showPassingNotice } from '../layout/index.ts';
import { onPolicyChanged, permissionMode, policy, setPermissionMode } from '../policy/index.ts';
import {
  MODE_TONE,
  bypassLeft,
  bypassUntilText,
  markModeInForce,
  modeDescription,
  modeName,
  modeRow,
  type ChooseMode,
} from './permission-mode.ts';
import { timeLeftText, untilNextMinute } from './time-left.ts';

const minuteGone = listeners();
let nextMinute: ReturnType<typeof setTimeout> | undefined;

/** Adds a listener, called when the text of `bypassUntilText` may have changed. Returns a function to remove it. */
export const onBypassMinute = minuteGone.add;

export function startModePill() {
  onPolicyChanged(paint);
  // updates the time left when the owner comes back, because timers stop while the computer sleeps
  window.addEventListener('focus', () => nextMinute !== undefined && paint());

  const popover = $('mode-popover');
  walkByArrows(popover, 'button:not([hidden] *)');
  popover.addEventListener('beforetoggle', ({ newState }) => {
    $('btn-mode').ariaExpanded = String(newState === 'open');
    if (newState === 'open') fillPopover(popover);
  });
  popover.addEventListener('focusout', ({ relatedTarget: next }) => {
    const pill = $('btn-mode');
    const isLeft = next instanceof Node && next !== pill && !popover.contains(next);
    // closes the popover only if it is still open: a popover that is closing moves the focus too
    if (isLeft && pill.ariaExpanded === 'true') closeModePopover();
  });
}

const closeModePopover = () => $('mode-popover').hidePopover();

const chooseMode: ChooseMode = async (mode, hours) => {
  closeModePopover();
  try {
    await setPermissionMode(mode, hours);
  } catch {
    showPassingNotice('mode', { title: () => t('composer_mode_failed'), tone: 'bad', closable: true });
  }
};

/** Updates the button, which is hidden until the mode is known, so that it never shows a wrong mode. */
function paint() {
  const mode = permissionMode();
  const left = bypassLeft();
  const pill = $('btn-mode');
  pill.hidden = !policy();
  pill.dataset.tone = MODE_TONE[mode];
  localize(pill, () => bypassUntilText() || modeDescription(mode), 'tip');
  localize($('mode-left'), () => (left === undefined ? '' : timeLeftText(left)));
  const here = () => tf('perm_mode_here', { mode: modeName(mode) });
  localize(pill, () => [here(), $('mode-left').textContent].filter(Boolean).join(' '), 'ariaLabel');
  localize($('mode-where'), () => here().split(modeName(mode))[0]!);
  localize($('mode-own'), () => modeName(mode));

  const popover = $('mode-popover');
  markModeInForce(popover);
  const foot = popover.querySelector<HTMLElement>('.mode-foot');
  if (foot) localize(foot, bypassUntilText);

  minuteGone.tell();
  clearTimeout(nextMinute);
  nextMinute = left === undefined ? undefined : setTimeout(paint, untilNextMinute(left));
}

function fillPopover(popover: HTMLElement) {
  popover.ariaLabel = t('perm_mode_label');
  popover.replaceChildren(el('p', 'mode-heading', () => t('perm_mode_label')));
  for (const mode of MODES) modeRow(mode, popover, chooseMode).autofocus = mode === permissionMode();
  popover.append(el('p', 'mode-foot', bypassUntilText));
  popover.append(el('p', 'mode-elsewhere', () => t('perm_mode_elsewhere')));
  if (destinations.has('btn-permissions'))
    popover.append(
      el('hr'),
      button('list-row mode-more', () => t('perm_open_panel'), openPermissions),
    );
  for (const item of popover.querySelectorAll('button')) item.role ??= 'menuitem';
}

function openPermissions() {
  closeModePopover();
  return destinations.go('btn-permissions');
}
