import { hostname } from 'node:os';
import { expect, test } from 'vitest';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { registerAppInfoChannels } from './app-info.ts';

test('the app names the device without its system, or this computer when there is none', async () => {
  const shell = makeShellInMemory();
  useShell(shell);
  openSettings(shell.app.folder('profile'));
  registerAppInfoChannels();
  expect(await shell.ask('app:info')).toMatchObject({ device_name: hostname(), server_protocol_version: 0 });
  saveConfig({ device_name: 'studio · Linux' });
  expect(await shell.ask('app:info')).toMatchObject({ device_name: 'studio' });
});
