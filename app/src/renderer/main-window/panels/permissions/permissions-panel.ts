// The permissions panel. Its sections are drawn after the first frame, filled with their data, and updated in place.
import './permissions.css';
import { failedNote } from '../../../controls/load-notes.ts';
import { oldNote } from '../../../controls/old-note.ts';
import { onOff } from '../../../controls/on-off.ts';
import { panelSection } from '../../../controls/panel-parts.ts';
import { settingRow } from '../../../controls/setting-row.ts';
import { iconEl } from '../../../look/icons.ts';
import { button, el } from '../../../shared/element.ts';
import { framePainted } from '../../../shared/frame-painted.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { destinations, openPanel, refreshWith, untilPanelLeaves } from '../../ground/layout/index.ts';
import { onPolicyChanged, policy, refreshPolicy } from '../../ground/policy/index.ts';
import { brokenNote, saysBroken } from './broken-policy.ts';
import { capabilitySwitches } from './capabilities.ts';
import { modeSection } from './modes.ts';
import { rulesSection } from './rules.ts';
import { workFoldersSection } from './work-folders.ts';

const switchesOutdated = listeners();

/** Makes the open panel read its switches again. */
export const followCapabilities = () => switchesOutdated.tell();

export async function openPermissions() {
  const body = openPanel('permissions_title');
  body.classList.add('permissions-panel');
  await framePainted();
  if (!body.isConnected) return;
  const ofPolicy = [modeSection(), workFoldersSection(), rulesSection()];
  body.append(
    ...ofPolicy.map(({ section }) => section),
    ...(destinations.has('btn-keys') ? [keysSection()] : []),
    controlSection(),
    capabilitiesSection(),
    activityLink(),
  );

  function paint() {
    const known = policy();
    if (known) for (const { show } of ofPolicy) show(known);
  }
  paint();
  untilPanelLeaves(onPolicyChanged(paint));

  let wasRead = false;
  let note: HTMLElement | undefined;
  async function read() {
    try {
      await refreshPolicy();
      wasRead = true;
      note?.remove();
    } catch (failure) {
      note?.remove();
      if (saysBroken(failure)) body.replaceChildren(brokenNote(openPermissions));
      else if (!wasRead) body.replaceChildren(failedNote(failure, openPermissions));
      else body.prepend((note = oldNote(() => friendlyError(failure), read)));
    }
  }
  refreshWith(() => {
    if (!ofPolicy[0]!.section.isConnected) return openPermissions();
    switchesOutdated.tell();
    return read();
  });
  await read();
}

function keysSection() {
  const section = panelSection(
    () => t('perm_keys_title'),
    () => t('perm_keys_hint'),
  );
  const open = button(
    'open-keys',
    () => t('perm_keys_open'),
    () => destinations.go('btn-keys'),
  );
  open.id = 'perm-open-keys';
  section.append(open);
  return section;
}

/** The switch that lets agents read the controls of the window in front; hidden where that isn't supported. */
function controlSection() {
  const section = panelSection(() => t('control_options_title'));
  section.hidden = true;
  const { row, slot } = settingRow(
    () => t('control_ui_elements'),
    () => t('control_ui_elements_hint'),
  );
  const control = onOff({
    name: 'control_ui_elements',
    write: async (ui_automation) => (await qv2.setControlOptions({ ui_automation })).ui_automation,
  });
  slot.append(control.toggle);
  section.append(row);
  const read = () =>
    void qv2.controlOptions().then(
      ({ supported, ui_automation }) => {
        section.hidden = !supported;
        control.show(ui_automation);
      },
      (failure) => console.error('The options of computer control were not read', failure),
    );
  untilPanelLeaves(switchesOutdated.add(read));
  read();
  return section;
}

function capabilitiesSection() {
  const section = panelSection(
    () => t('capabilities_title'),
    () => t('capabilities_hint'),
  );
  const { rows, paintCapabilities } = capabilitySwitches();
  section.append(...rows);
  const read = () =>
    paintCapabilities().then(
      () => (section.hidden = false),
      () => (section.hidden = true),
    );
  untilPanelLeaves(switchesOutdated.add(read));
  void read();
  return section;
}

function activityLink() {
  const link = button('activity-link', undefined, () => destinations.go('btn-activity'));
  link.append(
    iconEl('clock', 15),
    el('span', '', () => t('perm_open_activity')),
  );
  return link;
}
