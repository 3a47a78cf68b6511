// The desktop services on Windows. Missing services answer "not available". This code has never run on Windows yet.
import { spawn } from 'node:child_process';
import { windowsProgram } from '../../foundation/find-program.ts';
import type { Desktop } from '../types.ts';
import { choose, openPath, question, shoot, showNotice, trash } from './microsoft-scripts.ts';
import { existingPath, openMailAddress, openWebAddress } from './opener.ts';
import { noPower, noScreens, noShortcuts, noTray, type DesktopApp, type OpenedDesktop } from './services.ts';
import { runProgram } from './system-program.ts';

const startList = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';

export function openMicrosoftDesktop(app: DesktopApp): OpenedDesktop {
  return {
    display: null,
    desktop: {
      tray: noTray,
      shortcuts: noShortcuts,
      notices: { show: showNotice },
      openAddress: (address) =>
        openWebAddress(address, windowsProgram('System32/rundll32.exe'), ['url.dll,FileProtocolHandler']),
      beginMail: (address) =>
        openMailAddress(address, windowsProgram('System32/rundll32.exe'), ['url.dll,FileProtocolHandler']),
      openPath: async (path) => openPath(await existingPath(path)),
      showInFolder: async (path) => showInFolder(await existingPath(path)),
      trash,
      startAtLogin: openStartAtLogin(app),
    },
    dialogs: { question, choose },
    screens: { ...noScreens, shoot },
    power: noPower,
    stop() {},
  };
}

/** Selects a file in Explorer, which needs quotes in this form (no path contains one). Its exit code means nothing. */
function showInFolder(path: string): Promise<void> {
  const options = { windowsVerbatimArguments: true, detached: true, stdio: 'ignore' } as const;
  const explorer = spawn(windowsProgram('explorer.exe'), [`/select,"${path}"`], options);
  explorer.unref();
  return new Promise((resolve, reject) => explorer.once('spawn', resolve).once('error', reject));
}

/** Starts the app at login by an entry in the registry. `isOn` must answer at once, so it is read beforehand. */
function openStartAtLogin({ id, program }: DesktopApp): Desktop['startAtLogin'] {
  let isOn = false;
  const registry = (...args: string[]) =>
    runProgram(windowsProgram('System32/reg.exe'), args).then(
      () => true,
      () => false,
    );
  const read = async () => {
    isOn = await registry('query', startList, '/v', id);
  };
  void read();
  return {
    isOn: () => isOn,
    async set(on, args) {
      const command = [program.command, ...program.args, ...args].map((word) => `"${word}"`).join(' ');
      const change = on
        ? ['add', startList, '/v', id, '/d', command, '/f']
        : ['delete', startList, '/v', id, '/f'];
      await registry(...change);
      await read();
    },
  };
}
