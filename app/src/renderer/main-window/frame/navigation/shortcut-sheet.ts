// The dialog that lists all available shortcuts.
import './shortcut-sheet.css';
import { showDialog } from '../../../controls/dialogs.ts';
import { el } from '../../../shared/element.ts';
import { t } from '../../../words/lookup.ts';
import { listDialog } from './list-dialog.ts';
import { workingShortcuts, type Shortcut } from './shortcuts.ts';

export function openShortcuts() {
  if (document.querySelector('.shortcut-sheet[open]')) return;
  const { dialog, closeButton } = listDialog('kb_title', 'shortcut-sheet');
  const list = el('dl');
  list.append(...workingShortcuts().map(shortcutRow));
  // removes the button's tooltip, which would cover the list as soon as the button has the focus
  delete closeButton.dataset.tip;
  closeButton.autofocus = true;
  dialog.append(list);
  void showDialog(dialog);
}

function shortcutRow({ keys, label }: Shortcut) {
  const modifier = navigator.platform.toLowerCase().includes('mac') ? '⌘' : 'Ctrl';
  const caps = el('dd');
  caps.dir = 'ltr';
  caps.append(...keys.split('+').map((key) => el('kbd', '', key === 'MOD' ? modifier : key)));
  const row = el('div');
  row.append(
    el('dt', '', () => t(label)),
    caps,
  );
  return row;
}
