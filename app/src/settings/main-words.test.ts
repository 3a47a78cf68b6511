import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { currentLang, openMainWords, tm } from './main-words.ts';
import { openSettings, saveConfig } from './settings-record.ts';

beforeEach(() => {
  openSettings(mkdtempSync(join(tmpdir(), 'words-')));
  openMainWords(() => 'de-AT');
});

test.each([
  [undefined, 'de'],
  ['', 'de'],
  ['HE', 'he'],
  ['pt', 'pt-br'],
  ['pt-PT', 'pt-br'],
  ['zh-TW', 'zh'],
])('the language chosen as %j is %s', (ui_language, lang) => {
  saveConfig({ ui_language });
  expect(currentLang()).toBe(lang);
});

test('words follow the language at once; what it lacks shows in English', () => {
  expect(tm('tray_quit')).toBe('Quit');
  const file = join(mkdtempSync(join(tmpdir(), 'words-')), 'generated.json');
  writeFileSync(file, '{"de": {"tray_quit": "Beenden", "perm_deny": ""}}');
  openMainWords(() => 'de', file);
  expect([tm('tray_quit'), tm('perm_deny'), tm('agent')]).toEqual(['Beenden', 'Deny', 'Agent']);
  saveConfig({ ui_language: 'he' });
  expect(tm('tray_quit')).toBe('יציאה');
  expect(tm('perm_kind_unheard_of')).toBe('perm_kind_unheard_of');
});

test('placeholders take any text and stay without a value', () => {
  expect(tm('notify_approval', { agent: '$& Ada' })).toBe('$& Ada — approval needed');
  expect(tm('tray_tooltip_waiting', { n: 0 })).toBe('Zevovozo — 0 waiting for you');
  expect(tm('tray_tooltip_waiting')).toBe('Zevovozo — {n} waiting for you');
});
