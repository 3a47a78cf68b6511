// One window for every setting. Each change is saved on its own, where the setting lives.
import './settings.css';
import { themePicker } from '../../../controls/theme-choice.ts';
import { $ } from '../../../shared/element.ts';
import { prepareSheet } from '../../../controls/sheets.ts';
import { destinations } from '../../ground/layout/index.ts';
import { closeSettings } from './leave.ts';
import { openSettings } from './settings-window.ts';

export { openSettings };

export function startSettings() {
  const close = $('btn-close-settings');
  close.onclick = closeSettings;
  prepareSheet($('modal-settings'), close);
  $('lang-select').after(themePicker());
  destinations.offer('btn-settings', () => openSettings());
}
