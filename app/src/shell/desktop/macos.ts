// Written for macOS, not tried there yet. What is missing answers "not available".
import { existsSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { replaceFile } from '../../foundation/json-file.ts';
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

export function openMacDesktop({ id, program }: DesktopApp): OpenedDesktop {
  const agent = join(homedir(), 'Library', 'LaunchAgents', `${id}.plist`);
  return {
    display: null,
    desktop: {
      ...noServices,
      tray: noTray,
      shortcuts: noShortcuts,
      clipboard: noClipboard,
      openAddress: (address) => openWebAddress(address, 'open'),
      startAtLogin: {
        isOn: () => existsSync(agent),
        set(on, args) {
          if (on) replaceFile(agent, launchAgent(id, [program.command, ...program.args, ...args]));
          else rmSync(agent, { force: true });
        },
      },
    },
    power: noPower,
    stop() {},
  };
}

function launchAgent(id: string, command: string[]): string {
  const escape = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  const words = command.map((word) => `<string>${escape(word)}</string>`);
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>Label</key><string>${id}</string>
<key>ProgramArguments</key><array>${words.join('')}</array>
<key>RunAtLoad</key><true/>
</dict></plist>
`;
}
