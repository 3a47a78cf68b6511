// Language, theme and signing out, until the settings have a window of their own.
import './settings-sheet.css';
import { addThemeRow } from '../../look/theme-choice.ts';
import { $ } from '../../shared/element.ts';
import { prepareSheet } from '../../shared/sheets.ts';

export function startSettingsSheet() {
  const sheet = $('modal-settings');
  const close = $('btn-close-settings');
  prepareSheet(sheet, close);
  addThemeRow($('settings-appearance'));
  close.onclick = () => sheet.classList.add('hidden');
  $('btn-settings').onclick = () => sheet.classList.remove('hidden');
}
