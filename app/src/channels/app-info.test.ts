import { hostname } from 'node:os';
import { expect, test } from 'vitest';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { registerAppInfoChannels } from './app-info.ts';

const shell = makeShellInMemory();
useShell(shell);
openSettings(shell.app.folder('profile'));
registerAppInfoChannels();

test('the app names the device without its system, or this computer when there is none', async () => {
  expect(await shell.ask('app:info')).toMatchObject({ device_name: hostname(), server_protocol_version: 0 });
  saveConfig({ device_name: 'studio · Linux' });
  expect(await shell.ask('app:info')).toMatchObject({ device_name: 'studio' });
});

test('only web addresses open outside, and only what the system took counts as opened', async () => {
  for (const url of ['file:///etc/passwd', ' https://a.example', 'javascript://https://a.example']) {
    expect(await shell.ask('shell:open', url)).toMatchObject({ ok: false });
  }
  expect(await shell.ask('shell:open', 'HTTPS://a.example')).toEqual({ ok: true });
  shell.computer.opensAddresses = false;
  expect(await shell.ask('shell:open', 'https://b.example')).toEqual({
    ok: false,
    error: expect.stringContaining('did not open'),
  });
  expect(shell.desktop.openedAddresses).toEqual(['HTTPS://a.example']);
});
