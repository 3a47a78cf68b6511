// Written for Windows, not tried there yet. What is missing answers "not available".
import { execFile } from 'node:child_process';
import type { Desktop } from '../types.ts';
import {
  noClipboard,
  noPower,
  noServices,
  noShortcuts,
  noTray,
  type DesktopApp,
  type OpenedDesktop,
} from './services.ts';
import { openWebAddress } from './web-address.ts';

const startList = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';

export function openMicrosoftDesktop(app: DesktopApp): OpenedDesktop {
  return {
    display: null,
    desktop: {
      ...noServices,
      tray: noTray,
      shortcuts: noShortcuts,
      clipboard: noClipboard,
      openAddress: (address) => openWebAddress(address, 'rundll32', ['url.dll,FileProtocolHandler']),
      startAtLogin: openStartAtLogin(app),
    },
    power: noPower,
    stop() {},
  };
}

/** The registry answers through a program, so the state is read ahead, and again after every change. */
function openStartAtLogin({ id, program }: DesktopApp): Desktop['startAtLogin'] {
  let isOn = false;
  const registry = (...args: string[]) =>
    new Promise<boolean>((resolve) =>
      execFile('reg', args, { windowsHide: true }, (error) => resolve(!error)),
    );
  const read = async () => {
    isOn = await registry('query', startList, '/v', id);
  };
  void read();
  return {
    isOn: () => isOn,
    set(on, args) {
      isOn = on;
      const command = [program.command, ...program.args, ...args].map((word) => `"${word}"`).join(' ');
      const change = on
        ? ['add', startList, '/v', id, '/d', command, '/f']
        : ['delete', startList, '/v', id, '/f'];
      void registry(...change).then(read);
    },
  };
}
