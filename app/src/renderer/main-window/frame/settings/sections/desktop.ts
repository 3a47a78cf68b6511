import { qv2 } from '../../../../shared/qv2.ts';
import { isolate } from '../../../../words/isolate.ts';
import { refreshAppInfo, versionText } from '../../../ground/device/index.ts';
import { resetLayout } from '../../../ground/layout/index.ts';
import {
  onUpdateState,
  refreshUpdateState,
  takeUpdateState,
  updateState,
  updateStateLine,
} from '../../../ground/notices/index.ts';
import { reading } from '../read-state.ts';
import { row, type Row } from '../row.ts';

export function desktopRows(): Row[] {
  const startsAtLogin = reading(() => qv2.autostart());
  const version = reading(() => refreshAppInfo().then(versionText));
  const updates = reading(refreshUpdateState);
  onUpdateState(() => {
    const told = updateState();
    if (told) updates.take(told);
  });

  return [
    row({
      label: 'autostart_label',
      about: 'autostart_hint',
      reads: startsAtLogin,
      toggle: {
        id: 'autostart-toggle',
        fallback: 'autostart_refused',
        isOn: (isOn) => isOn,
        write: async (isOn) => startsAtLogin.take(await qv2.autostart(isOn)),
      },
    }),
    row({
      label: 'updates_title',
      reads: updates,
      says: { id: 'settings-update-state', text: updateStateLine },
      leads: { id: 'btn-open-updates', label: 'details', to: 'btn-open-updates' },
    }),
    row({
      id: 'settings-auto-update-row',
      label: 'update_auto',
      about: 'update_auto_hint',
      reads: updates,
      shownIf: ({ supported }) => supported,
      toggle: {
        id: 'settings-auto-update',
        isOn: ({ auto }) => auto,
        write: async (isOn) => takeUpdateState(await qv2.updateSetAuto(isOn)),
      },
    }),
    row({
      label: 'kb_title',
      about: 'set_shortcuts_desc',
      leads: { id: 'btn-shortcuts', label: 'show', to: 'btn-shortcuts' },
    }),
    row({ label: 'shortcut', about: 'shortcut_hint' }),
    row({
      label: 'set_reset_layout',
      about: 'set_reset_layout_desc',
      action: { id: 'settings-reset-layout', label: 'set_reset', saves: true, run: resetLayoutAndText },
    }),
    row({ label: 'set_version', reads: version, says: { id: 'settings-version', text: isolate } }),
  ];
}

async function resetLayoutAndText() {
  resetLayout();
  await qv2.zoom('reset');
}
