import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { businessHeader, canvasHeaders, withBusiness } from './business-scope.ts';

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
