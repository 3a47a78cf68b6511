import { expect, test } from 'vitest';
import { loadConfig, openSettings } from '../settings/settings-record.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { registerSessionChannels } from './session.ts';

test('the language changes at once, whatever the platform says', async () => {
  const shell = makeShellInMemory();
  useShell(shell);
  openSettings(shell.app.folder('profile'));
  process.env.QV_DESKTOP_PLATFORM = 'http://127.0.0.1:1';
  registerSessionChannels();
  const answer = shell.ask('auth:set-language', 'he');
  expect(loadConfig().ui_language).toBe('he');
  expect(await answer).toEqual({ ok: false });
});
