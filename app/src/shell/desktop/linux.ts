import { connectBus } from './bus.ts';
import { openClipboard } from './clipboard.ts';
import { openPower } from './power.ts';
import { noClipboard, noServices, noShortcuts, type DesktopApp, type OpenedDesktop } from './services.ts';
import { openShortcuts } from './shortcuts.ts';
import { openStartAtLogin } from './start-at-login.ts';
import { openTray } from './tray.ts';
import { openWebAddress } from './web-address.ts';
import { connectDisplay } from './x11.ts';

export async function openLinuxDesktop(app: DesktopApp): Promise<OpenedDesktop> {
  const session = connectBus('session');
  const system = connectBus('system');
  const display = await connectDisplay();
  return {
    display,
    desktop: {
      ...noServices,
      tray: openTray(session, app.id, app.title),
      shortcuts: display ? await openShortcuts(display) : noShortcuts,
      clipboard: display ? openClipboard(display) : noClipboard,
      openAddress: (address) => openWebAddress(address, 'xdg-open', [], openerSettings()),
      startAtLogin: openStartAtLogin(app),
    },
    power: openPower(session, system),
    stop() {
      display?.X.terminate();
      for (const bus of [session, system]) void bus.then((connected) => connected?.disconnect());
    },
  };
}

/** Without a display `xdg-open` would look for a text browser, which nobody sees. */
function openerSettings(): NodeJS.ProcessEnv {
  const hasDisplay = process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
  return hasDisplay ? process.env : { BROWSER: 'false', ...process.env };
}
