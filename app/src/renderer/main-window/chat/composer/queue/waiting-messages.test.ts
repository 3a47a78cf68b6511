import { beforeEach, expect, test, vi } from 'vitest';
import {
  dropWaiting,
  enqueue,
  holdMessages,
  moveQueue,
  nameWaiting,
  readQueue,
  takeOut,
} from './waiting-messages.ts';

const unnamed = { agentId: 'ben', conversationId: 'begun:1' };
const named = { agentId: 'ben', conversationId: 'c1' };
const stored = new Map<string, string>();
let room: number;

beforeEach(() => {
  stored.clear();
  room = Infinity;
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    removeItem: (key: string) => stored.delete(key),
    setItem(key: string, value: string) {
      if (value.length > room) throw new Error('The quota is exceeded');
      stored.set(key, value);
    },
  };
  const listsItsKeys: ProxyHandler<typeof storage> = {
    ownKeys: () => [...stored.keys()],
    getOwnPropertyDescriptor: () => ({ enumerable: true, configurable: true }),
  };
  vi.stubGlobal('localStorage', new Proxy(storage, listsItsKeys));
  return () => void vi.unstubAllGlobals();
});

const queue = (text: string) => enqueue(unnamed, { text, business: 'bakery' });
const texts = (place: typeof named) => readQueue(place).map(({ text }) => text);

test('a queue follows its conversation to the id, and an emptied one leaves nothing', () => {
  queue(' first ');
  queue('second');
  holdMessages(unnamed, ({ text }) => (text === 'second' ? 'failed' : undefined));
  moveQueue(unnamed, named);
  expect(texts(unnamed)).toEqual([]);
  expect(takeOut(named, 1)).toMatchObject({ text: 'second', held: 'failed' });
  expect(takeOut(named, 0)).toMatchObject({ text: 'first', business: 'bakery' });
  expect(takeOut(named, 0)).toBeUndefined();
  expect(stored.size).toBe(0);
});

test('each try to send one has the same id, and once it arrived it is gone wherever the queue is by then', () => {
  queue('first');
  queue('second');
  const { id } = nameWaiting(unnamed, 0)!;
  expect(texts(unnamed)).toEqual(['first', 'second']); // still stored, so a killed app loses nothing
  moveQueue(unnamed, named);
  expect(nameWaiting(named, 0)).toMatchObject({ id, text: 'first' });
  dropWaiting(id);
  expect(texts(named)).toEqual(['second']);
});

test('what the storage refuses is not called queued, and costs no waiting message', () => {
  queue('first');
  room = 5;
  expect(queue('second')).toBe('not-stored');
  moveQueue(unnamed, named);
  expect(texts(unnamed)).toEqual(['first']);
});

test.each([
  ['{', []],
  ['{"a":1}', []],
  ['[7,null]', []],
  ['["of an earlier version"]', ['of an earlier version']],
])('what is stored as %s', (value, read) => {
  stored.set('qv.composer.queue.ben.c1', value);
  expect(texts(named)).toEqual(read);
});
