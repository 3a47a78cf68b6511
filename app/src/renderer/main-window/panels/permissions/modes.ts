// The permission mode as a radio group. The arrow keys move the focus, Enter applies.
import { MODES } from '../../../../shared/records/permission.ts';
import { panelSection } from '../../../controls/panel-parts.ts';
import { walkByArrows } from '../../../shared/arrow-keys.ts';
import { el } from '../../../shared/element.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { t } from '../../../words/lookup.ts';
import { untilPanelLeaves } from '../../ground/layout/index.ts';
import {
  bypassUntilText,
  markModeInForce,
  modeRow,
  onBypassMinute,
  type ChooseMode,
} from '../../ground/notices/index.ts';
import { permissionMode, setPermissionMode } from '../../ground/policy/index.ts';
import { changePolicy, type PolicySection } from './policy-change.ts';

export function modeSection(): PolicySection {
  const section = panelSection(() => t('perm_mode_label'));
  section.dataset.writeRow = '';
  const group = localize(el('div', 'mode-group'), () => t('perm_mode_label'), 'ariaLabel');
  group.role = 'radiogroup';
  const choose: ChooseMode = (mode, hours) => changePolicy(group, () => setPermissionMode(mode, hours));
  const rows = MODES.map((mode) => modeRow(mode, group, choose));
  walkByArrows(group, '.mode-row');

  // the Tab key stops only once: at the focused row, else at the current mode
  function placeTabStop() {
    const stop =
      rows.find((row) => row === document.activeElement) ?? rows.find((row) => row.ariaChecked === 'true');
    for (const row of rows) row.tabIndex = row === stop ? 0 : -1;
  }
  group.addEventListener('focusin', placeTabStop);
  group.addEventListener('focusout', placeTabStop);

  const lengths = group.querySelector<HTMLElement>('.mode-durations')!;
  const howLong = el('span', 'mode-how-long');
  lengths.prepend(howLong);
  const sayHowLong = () => localize(howLong, () => bypassUntilText() || t('perm_bypass_for'));
  untilPanelLeaves(onBypassMinute(sayHowLong));
  const warning = el('p', 'mode-warning', () => t('perm_bypass_warning'));
  warning.hidden = true;
  section.append(group, warning);

  let shownMode = '';
  function show() {
    const mode = permissionMode();
    markModeInForce(group);
    placeTabStop();
    sayHowLong();
    warning.hidden = mode !== 'bypass';
    // the choice of how long to bypass the permissions stays visible if the owner has opened it or has the focus in it
    if (mode !== shownMode && !lengths.contains(document.activeElement)) lengths.hidden = mode !== 'bypass';
    shownMode = mode;
  }
  return { section, show };
}
