// One window for all settings. Each change is saved at once, where the setting is stored.
import { $ } from '../../../shared/element.ts';
import { late, loadAtIdle } from '../../../shared/late.ts';
import { prepareSheet } from '../../../controls/sheets.ts';
import { destinations } from '../../ground/layout/index.ts';
import { closeSettings } from './leave.ts';
import type { SectionName } from './sections/index.ts';

const settings = late(
  () => import('./settings-window.ts'),
  (it) => it.prepareSettings(),
);

const openSettings = (section?: SectionName) => settings.open((it) => it.openSettings(section));

export function startSettings() {
  const close = $('btn-close-settings');
  close.onclick = closeSettings;
  prepareSheet($('modal-settings'), close);
  destinations.offer('btn-settings', () => openSettings());
  loadAtIdle(settings);
}
