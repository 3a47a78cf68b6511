import { appendFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { openStartAtLogin } from './start-at-login.ts';

const folder = mkdtempSync(join(tmpdir(), 'autostart-'));
const file = join(folder, 'autostart', 'practice.desktop');
const program = { command: '/opt/my app/run', args: ['a"b', 'c\\d', '100% $HOME `id`'] };
const open = () =>
  openStartAtLogin({ id: 'practice', title: 'Practice', icon: '', profile: folder, program });

beforeAll(() => void vi.stubEnv('XDG_CONFIG_HOME', folder));
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

it('is on only while the file says so, also after a change from outside', () => {
  const login = open();
  expect(login.isOn()).toBe(false);
  login.set(true, ['--hidden']);
  expect(open().isOn()).toBe(true);
  appendFileSync(file, 'X-GNOME-Autostart-enabled=false\n');
  expect(login.isOn()).toBe(false);
  login.set(true, ['--hidden']);
  expect(login.isOn()).toBe(true);
  login.set(false, []);
  login.set(false, []);
  expect(login.isOn()).toBe(false);
});

it('quotes the command as the desktop reads it', () => {
  open().set(true, ['--hidden']);
  expect(readFileSync(file, 'utf8')).toContain(
    String.raw`Exec="/opt/my app/run" "a\\"b" "c\\\\d" "100%% \\$HOME \\` +
      '`id' +
      String.raw`\\` +
      '`" "--hidden"\n',
  );
});
