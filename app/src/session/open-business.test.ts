import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import { openBusiness } from './open-business.ts';

test('the open business is kept for each owner and platform; before a choice the main one is meant', () => {
  openSettings(mkdtempSync(join(tmpdir(), 'scope-')));
  const business_selections = { 'https://one.example:u1': 'b1', 'https://two.example:u1': 'b2' };
  saveConfig({ api_base: 'https://one.example/', business_selections });
  expect(openBusiness()).toBe('default');
  saveConfig({ owner_id: 'u1' });
  expect(openBusiness()).toBe('b1');
  saveConfig({ api_base: 'https://two.example' });
  expect(openBusiness()).toBe('b2');
  saveConfig({ owner_id: 'u2' });
  expect(openBusiness()).toBe('default');
});
