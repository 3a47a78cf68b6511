import { beforeEach, expect, test, vi } from 'vitest';
import { enqueue, moveQueue, queueKey, readQueue, takeOut } from './waiting-messages.ts';

const unnamed = { agentId: 'ben', conversationId: '' };
const named = { agentId: 'ben', conversationId: 'c1' };
const stored = new Map<string, string>();
let room: number;

beforeEach(() => {
  stored.clear();
  room = Infinity;
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    removeItem: (key: string) => stored.delete(key),
    setItem(key: string, value: string) {
      if (value.length > room) throw new Error('The quota is exceeded');
      stored.set(key, value);
    },
  });
  return () => void vi.unstubAllGlobals();
});

test('a queue follows its conversation to the id, and an emptied one leaves nothing', () => {
  enqueue(unnamed, ' first ');
  enqueue(unnamed, 'second');
  moveQueue('ben', 'c1');
  expect(readQueue(unnamed)).toEqual([]);
  expect([takeOut(named, 1), takeOut(named, 0), takeOut(named, 0)]).toEqual(['second', 'first', undefined]);
  expect(stored.size).toBe(0);
});

test('what the storage refuses is not called queued, and costs no waiting message', () => {
  enqueue(unnamed, 'first');
  room = 5;
  expect(enqueue(unnamed, 'second')).toBe('not-stored');
  moveQueue('ben', 'c1');
  expect(readQueue(unnamed)).toEqual(['first']);
});

test.each(['{', '{"a":1}', '[7,null]'])('%s reads as an empty queue', (value) => {
  stored.set(queueKey(named), value);
  expect(readQueue(named)).toEqual([]);
});
