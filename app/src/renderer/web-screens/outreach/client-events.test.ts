import { beforeEach, expect, test, vi } from 'vitest';
import {
  clientEventArea,
  flushClientEvents,
  queueClientEvent,
  readClientEventQueue,
  type AudienceClientEvent,
} from './client-events.ts';

const stored = new Map<string, string>();
beforeEach(() => {
  stored.clear();
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
});

const event = (id: string): AudienceClientEvent => ({
  area: 'audience',
  phase: 'network',
  method: 'POST',
  client_request_id: id,
});
const waiting = () => readClientEventQueue('dana').map(({ body }) => body.client_request_id);

test('the newest 40 reports wait for a day', () => {
  for (let at = 0; at < 41; at++) queueClientEvent('dana', event(`${at}`));
  expect([waiting().length, waiting()[0], readClientEventQueue('')]).toEqual([40, '1', []]);
  vi.useFakeTimers({ now: Date.now() + 25 * 3_600_000 });
  expect(waiting()).toEqual([]);
  vi.useRealTimers();
});

test('two flushes at once send each report once; one that is refused stays, with those behind it', async () => {
  for (const id of ['a', 'b', 'c']) queueClientEvent('dana', event(id));
  const sent: string[] = [];
  const post = async ({ client_request_id: id }: AudienceClientEvent) => {
    sent.push(id);
    if (id === 'a') queueClientEvent('dana', event('new'));
    return id !== 'b';
  };
  await Promise.all([flushClientEvents('dana', post), flushClientEvents('dana', post)]);
  expect([sent, waiting()]).toEqual([
    ['a', 'b'],
    ['b', 'c', 'new'],
  ]);
  await flushClientEvents('dana', () => Promise.reject(new Error('away')));
  expect(waiting()).toEqual(['b', 'c', 'new']);
});

test.each([
  ['/api/connections/x', 'connections'],
  ['/api/event-connections', 'event_connections'],
  ['/api/apps/a/email-provider', 'email_provider'],
  ['/api/audience/lists', 'audience'],
])('%s belongs to %s', (path, area) => expect(clientEventArea(path)).toBe(area));
