import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Question } from '../types.ts';
import { callBus, connectBus, type Bus, type Place } from './bus.ts';
import { openWaylandScreens, openX11Screens } from './linux-screens.ts';
import { openNotices } from './notices.ts';
import { existingPath, openFile, openMailAddress, openWebAddress } from './opener.ts';
import { openPortal } from './portal.ts';
import { openPower } from './power.ts';
import { moveToBin } from './recycle-bin.ts';
import { noDialogs, noScreens, noShortcuts, type DesktopApp, type OpenedDesktop } from './services.ts';
import { openShortcuts } from './shortcuts.ts';
import { openStartAtLogin } from './start-at-login.ts';
import { noWhenWithdrawn, runProgram } from './system-program.ts';
import { openTray } from './tray.ts';
import { connectDisplay } from './x11.ts';

export async function openLinuxDesktop(app: DesktopApp): Promise<OpenedDesktop> {
  const session = connectBus('session');
  const system = connectBus('system');
  const display = await connectDisplay();
  const portal = openPortal(session, app.title);
  const x11Screens = display ? openX11Screens(display) : noScreens;
  return {
    display,
    desktop: {
      tray: openTray(session, app.id, app.title),
      shortcuts: display ? await openShortcuts(display) : noShortcuts,
      notices: openNotices(session, app),
      openAddress: (address) => openWebAddress(address, 'xdg-open', [], openerSettings()),
      beginMail: (address) => openMailAddress(address, 'xdg-open', [], openerSettings()),
      openPath,
      showInFolder: async (path) => showInFolder(await session, await existingPath(path)),
      trash: moveToBin,
      startAtLogin: openStartAtLogin(app),
    },
    dialogs: display ? { question, choose: portal.choose } : noDialogs,
    screens: process.env['WAYLAND_DISPLAY'] ? openWaylandScreens(portal) : x11Screens,
    power: openPower(session, system),
    stop() {
      display?.X.terminate();
      for (const bus of [session, system]) void bus.then((connected) => connected?.disconnect());
    },
  };
}

const openPath = (path: string) => openFile(path, 'xdg-open', openerSettings());

/** The environment for `xdg-open`. Without a display, it keeps `xdg-open` from starting an invisible text browser. */
function openerSettings(): NodeJS.ProcessEnv {
  const hasDisplay = process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
  return hasDisplay ? process.env : { BROWSER: 'false', ...process.env };
}

export const fileManager: Place = [
  'org.freedesktop.FileManager1',
  '/org/freedesktop/FileManager1',
  'org.freedesktop.FileManager1',
];

async function showInFolder(bus: Bus | null, path: string) {
  const openFolder = () => openPath(dirname(path));
  if (!bus) return openFolder();
  await callBus(bus, fileManager, 'ShowItems', 'ass', [pathToFileURL(path).href], '').catch(openFolder);
}

function question({ title, message, detail, yes, no, signal }: Question): Promise<boolean> {
  const buttons = yes
    ? ['--question', '--default-cancel', `--ok-label=${yes}`, `--cancel-label=${no}`]
    : ['--warning', `--ok-label=${no}`];
  const texts = [`--title=${title}`, `--text=${message}\n\n${detail}`];
  const saidNo = 1;
  return runProgram('zenity', [...buttons, '--no-markup', '--width=440', ...texts], { signal }).then(
    () => Boolean(yes),
    (failure: Error) => failure.cause !== saidNo && noWhenWithdrawn(signal)(failure),
  );
}
