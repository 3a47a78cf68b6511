import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import { businessHeader, businessSelection, canvasHeaders, withBusiness } from './business-scope.ts';

test('work keeps the business it started in, also beside work for another one', async () => {
  const later = async () => {
    await wait(5);
    return businessHeader();
  };
  const both = [withBusiness('a', later), withBusiness('b', later), withBusiness(undefined, later), later()];
  expect(await Promise.all(both)).toEqual([{ 'X-Business-Id': 'a' }, { 'X-Business-Id': 'b' }, {}, {}]);
});

test.each([
  ['/api/agents', 'b1', 'b1'],
  ['/api/agents/x/chat', '', 'default'],
  ['/api/voice/token', 'b1', 'b1'],
  ['/api/agentsmith', 'b1', undefined],
  ['/api/auth/me', 'b1', undefined],
])('a canvas request to %s with "%s" open', (path, selected, business) => {
  const sent = canvasHeaders({ accept: '*/*', 'x-BUSINESS-id': 'forged' }, path, selected);
  expect(sent).toEqual({ accept: '*/*', ...(business && { 'X-Business-Id': business }) });
});

test('the open business is kept for each owner and platform', () => {
  openSettings(mkdtempSync(join(tmpdir(), 'scope-')));
  const business_selections = { 'https://one.example:u1': 'b1', 'https://two.example:u1': 'b2' };
  saveConfig({ api_base: 'https://one.example/', business_selections });
  expect(businessSelection()).toBe('');
  saveConfig({ owner_id: 'u1' });
  expect(businessSelection()).toBe('b1');
  saveConfig({ api_base: 'https://two.example' });
  expect(businessSelection()).toBe('b2');
  saveConfig({ owner_id: 'u2' });
  expect(businessSelection()).toBe('');
});
