import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { enabled, set, view } from './capability-switches.ts';
import { loadConfig, openSettings, saveConfig } from './settings-record.ts';

beforeEach(() => openSettings(mkdtempSync(join(tmpdir(), 'switches-'))));
afterEach(() => vi.unstubAllEnvs());

test('a fresh profile has the defaults', () => {
  expect(view().map((row) => [row.name, row.enabled, row.decided_by, row.locked])).toEqual([
    ['command_guard', true, 'default', false],
    ['sandbox', false, 'default', false],
    ['checkpoints', true, 'default', false],
    ['multi_step', true, 'default', false],
  ]);
});

test.each([
  { forced: '', chosen: true, on: true, by: 'owner' },
  { forced: '', chosen: 'true', on: false, by: 'default' },
  { forced: ' OFF ', chosen: true, on: false, by: 'environment' },
  { forced: 'yes', chosen: false, on: true, by: 'environment' },
  { forced: ' ', chosen: false, on: true, by: 'environment' },
])('sandbox with environment "$forced" and choice $chosen: $on by $by', ({ forced, chosen, on, by }) => {
  vi.stubEnv('QV_DESKTOP_FEATURE_SANDBOX', forced);
  saveConfig({ features: { sandbox: chosen } });
  expect(enabled('sandbox')).toBe(on);
  expect(view()[1]).toMatchObject({ enabled: on, decided_by: by, locked: by === 'environment' });
});

test('a choice made under an override waits for a launch without it', () => {
  saveConfig({ features: { sandbox: true, of_a_newer_version: 1 } });
  vi.stubEnv('QV_DESKTOP_FEATURE_CHECKPOINTS', '1');
  expect(set('checkpoints', false)[2]).toMatchObject({ enabled: true, locked: true });
  expect(loadConfig().features).toEqual({ sandbox: true, of_a_newer_version: 1, checkpoints: false });
  vi.unstubAllEnvs();
  expect(enabled('checkpoints')).toBe(false);
});

test('an unknown name is off and cannot be set', () => {
  expect([enabled('turbo'), enabled('constructor')]).toEqual([false, false]);
  expect(() => set('constructor', true)).toThrow('unknown capability: constructor');
});
