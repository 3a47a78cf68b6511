// "Quit" is in the tray's menu. Without a tray, "Quit" is in the account menu, the palette and the sign-in view.
import { menuButton } from '../../../controls/floating-menu.ts';
import { $ } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { mayDropWork } from '../../../shared/unsaved-work.ts';
import { t } from '../../../words/lookup.ts';
import type { PaletteEntry } from './palette-entries.ts';

let hasTray = true;

const quit = async () => void ((await mayDropWork()) && qv2.quit());

export const quitEntries = (): PaletteEntry[] =>
  hasTray ? [] : [{ label: () => t('quit'), picture: 'power', aliases: 'quit exit', choice: quit }];

export function startQuit() {
  const menu = menuButton(
    'account-menu',
    () => [{ label: t('quit'), icon: 'power', run: quit }],
    () => t('account_menu'),
  );
  menu.hidden = true;
  $('btn-settings').before(menu);
  $('btn-quit').onclick = quit;
  const look = async () => void (menu.hidden = $('btn-quit').hidden = hasTray = await qv2.hasTray());
  // looks again whenever the window gets the focus: the tray may appear and disappear at any time
  window.addEventListener('focus', look);
  void look();
}
