// Language, theme and signing out, until the settings have a window of their own.
import './settings-sheet.css';
import { addThemeRow } from '../../look/theme-choice.ts';
import { $, button, el } from '../../shared/element.ts';
import { prepareSheet } from '../../shared/sheets.ts';
import { t, type WordKey } from '../../words/lookup.ts';
import { destinations } from '../layout/index.ts';
import { textSizeControl } from '../navigation/index.ts';

export function startSettingsSheet() {
  const sheet = $('modal-settings');
  const close = $('btn-close-settings');
  prepareSheet(sheet, close);
  addThemeRow($('settings-appearance'));
  close.onclick = () => sheet.classList.add('hidden');
  destinations.offer('btn-settings', () => sheet.classList.remove('hidden'));

  const showShortcuts = button(
    '',
    () => t('kb_show'),
    () => {
      close.click();
      // once the sheet has given the focus back, so that it returns there again
      queueMicrotask(() => destinations.go('btn-shortcuts'));
    },
  );
  $('settings-appearance').append(row('text_size', textSizeControl()), row('kb_title', showShortcuts));
}

function row(label: WordKey, control: HTMLElement) {
  const made = el('div', 'set-row');
  control.classList.add('set-control');
  made.append(
    el('p', 'set-label', () => t(label)),
    control,
  );
  return made;
}
