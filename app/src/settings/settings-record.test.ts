import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { configForPages, loadConfig, openSettings, saveConfig } from './settings-record.ts';

let file: string;
beforeEach(() => {
  const profile = mkdtempSync(join(tmpdir(), 'settings-'));
  file = join(profile, 'config.json');
  openSettings(profile);
});

test('a patch replaces its keys whole, removes undefined ones and leaves the rest', () => {
  expect(loadConfig()).toEqual({});
  writeFileSync(file, '{"api_base": "https://a", "features": {"sandbox": true}, "from_a_newer_version": 1}');
  const saved = saveConfig({ api_base: undefined, features: { multi_step: false } });
  expect(saved).toStrictEqual({ features: { multi_step: false }, from_a_newer_version: 1 });
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(saved);
  expect(loadConfig()).toEqual(saved);
});

test.each(['null', '[1]', '"text"'])('a file holding %s has no settings', (content) => {
  writeFileSync(file, content);
  expect(loadConfig()).toEqual({});
  expect(saveConfig({ owner_id: 'u1' })).toEqual({ owner_id: 'u1' });
});

test("pages don't see the servers added by hand, and saving keeps them", () => {
  const servers = [{ name: 'notes', command: 'notes', env: { KEY: 'secret' } }];
  writeFileSync(file, JSON.stringify({ local_mcp_custom: servers, zoomLevel: 1 }));
  expect(configForPages()).toEqual({ zoomLevel: 1 });
  expect(saveConfig({ zoomLevel: 2 }).local_mcp_custom).toEqual(servers);
});
