import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import { apiBase, platformAddress, platformArguments } from './address.ts';

afterEach(() => vi.unstubAllEnvs());

test.each([
  ['https://platform.example/', 'https://platform.example'],
  ['https://platform.example/device?code=A/', 'https://platform.example/device?code=A/'],
  ['http://localhost:8080', 'http://localhost:8080'],
  ['http://app.localhost/', 'http://app.localhost'],
  ['http://127.0.0.1:8080/', 'http://127.0.0.1:8080'],
  ['http://[::1]:8080', 'http://[::1]:8080'],
])('%s is allowed', (text, address) => {
  expect(platformAddress(text)).toBe(address);
});

test.each([
  'http://platform.example',
  'http://127.0.0.1.platform.example',
  'http://localhost.platform.example',
  'http://localhost@platform.example',
  'file:///etc/passwd',
  'javascript:alert(1)',
  'platform.example',
  '',
])('%j is refused', (text) => {
  expect(() => platformAddress(text)).toThrow();
});

test('a saved address wins over that of the launch, unless it is not allowed', () => {
  openSettings(mkdtempSync(join(tmpdir(), 'address-')));
  expect(apiBase()).toBe('https://platform.zevovozo.example');
  vi.stubEnv('QV_DESKTOP_PLATFORM', 'http://127.0.0.1:8080/');
  expect(apiBase()).toBe('http://127.0.0.1:8080');
  saveConfig({ api_base: 'https://other.example/' });
  expect(apiBase()).toBe('https://other.example');
  saveConfig({ api_base: 'http://other.example' });
  expect(apiBase()).toBe('http://127.0.0.1:8080');
});

test('an address that one platform named is not used in a launch for another', () => {
  openSettings(mkdtempSync(join(tmpdir(), 'address-')));
  saveConfig({ api_base: 'https://api.a.example', api_base_from: 'https://a.example' });
  const launches = ['https://a.example/', 'https://b.example', ''];
  expect(launches.map((named) => (vi.stubEnv('QV_DESKTOP_PLATFORM', named), apiBase()))).toEqual([
    'https://api.a.example',
    'https://b.example',
    'https://api.a.example',
  ]);
});

test('a start at login finds the platform without the environment', () => {
  openSettings(mkdtempSync(join(tmpdir(), 'address-')));
  expect(platformArguments()).toEqual([]);
  vi.stubEnv('QV_DESKTOP_PLATFORM', 'https://a.example/');
  const atLogin = [...process.argv, ...platformArguments()];
  vi.unstubAllEnvs();
  const argv = vi.spyOn(process, 'argv', 'get').mockReturnValue(atLogin);
  expect(apiBase()).toBe('https://a.example');
  argv.mockRestore();
});
