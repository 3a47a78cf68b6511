import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { buildView, capabilities, handshake, openBuildIdentity, readBuildInfo } from './build-identity.ts';
import { set } from './capability-switches.ts';
import { openSettings, saveConfig } from './settings-record.ts';

const revision = '0123456789abcdef0123456789abcdef01234567';

let appFolder: string;
const open = (controlsComputer?: () => boolean) =>
  openBuildIdentity({
    appFolder,
    appVersion: '1.2.3',
    shellVersion: () => '99',
    controlsComputer,
  });
/** Writes a program "git", the only program on the search path. */
const provideGit = (script: string) => writeFileSync(join(appFolder, 'git'), script, { mode: 0o755 });

beforeEach(() => {
  appFolder = mkdtempSync(join(tmpdir(), 'build-'));
  openSettings(appFolder);
  vi.stubEnv('PATH', appFolder);
});
afterEach(() => void vi.unstubAllEnvs());

test('a packaged build knows itself and asks no git', () => {
  provideGit(`#!/bin/sh\necho ${revision}`);
  writeFileSync(join(appFolder, 'build-info.json'), '{"build_sha": "abc", "built_at": "monday", "more": 1}');
  open();
  expect(readBuildInfo()).toEqual({ build_sha: 'abc', built_at: 'monday', source: 'package' });
});

test('a checkout has the revision a moment after the start', async () => {
  provideGit(`#!/bin/sh\n[ "$*" = "rev-parse HEAD" ] && [ "$PWD" = "${appFolder}" ] && echo ${revision}`);
  open();
  expect(readBuildInfo().source).toBe('unknown');
  await expect.poll(() => readBuildInfo()).toEqual({ build_sha: revision, built_at: '', source: 'git' });
  expect(handshake('1.2.3').build_sha).toBe(revision);
});

test('the handshake names the build and what it can do', () => {
  open();
  expect(handshake('1.2.3')).toEqual({
    app_version: '1.2.3',
    protocol_version: 2,
    build_sha: '',
    supported_kinds: expect.arrayContaining(['notify', 'read_file', 'control_end']),
    capabilities: {
      ...capabilities(),
      permission_mode: 'ask',
      bypass_until: 0,
      work_folders: [],
      confined_to_work_folders: false,
    },
  });
  expect(buildView()).toMatchObject({ version: '1.2.3', shell_version: '99', build_source: 'unknown' });
});

test.each([
  { helper: false, controls: true, steps: true, expected: [false, false, false] },
  { helper: true, controls: true, steps: true, expected: [true, true, true] },
  { helper: true, controls: true, steps: false, expected: [true, true, false] },
  { helper: true, controls: false, steps: true, expected: [true, false, false] },
])('input helper $helper, controls $controls, steps $steps', ({ helper, controls, steps, expected }) => {
  open(() => helper);
  saveConfig({ ui_automation: controls });
  set('multi_step', steps);
  const { computer_input, ui_automation, multi_step } = capabilities();
  expect([computer_input, ui_automation, multi_step]).toEqual(expected);
});
