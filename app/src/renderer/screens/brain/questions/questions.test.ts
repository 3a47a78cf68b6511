import { expect, test, vi } from 'vitest';
import { lifeOf } from '../../host/life.ts';
import { conversation, historyOf, type ChatMessage } from './conversation.ts';
import { relationsOf } from './related.ts';

const said = (text: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  isQuestion: false,
  state: 'done',
  text,
  references: [],
  ...more,
});

test('a question is sent with the last finished messages, shortened, oldest first', () => {
  const long = Array.from({ length: 20 }, (_, at) => said(String(at).padEnd(5000, '.')));
  const history = historyOf(long);
  expect(history.map(({ content }) => [content.slice(0, 2), content.length])).toEqual(
    ['14', '15', '16', '17', '18', '19'].map((start) => [start, 1800]),
  );
  expect(
    historyOf([
      said('Why?', { isQuestion: true }),
      said('half', { state: 'pending' }),
      said('no', { state: 'failed' }),
      said(''),
    ]),
  ).toEqual([{ role: 'user', content: 'Why?' }]);
});

test('sources are related if they share two longer words; at most 18 are compared', () => {
  const speaking = (name: string, about = '') => ({ id: name, name, about });
  const joined = (...names: string[]) => relationsOf(names.map((name) => speaking(name))).lines;
  expect(joined('Bread price', 'PRICE of new-bread')).toEqual([{ from: 0, to: 1, shared: 2 }]);
  expect(joined('bread bread', 'bread and rye', 'rye and egg')).toEqual([]);
  expect(relationsOf(Array.from({ length: 25 }, () => speaking('spelt bread')))).toMatchObject({
    sources: { length: 18 },
    lines: { length: 153 },
  });
});

test('an answer that is waited for is there when its chat is opened again, and one that never ends says so', async () => {
  vi.useFakeTimers();
  const { signal } = new AbortController();
  const routes = {
    listChats: async () => [],
    beginChat: async () => 'new',
    readChat: async () => [{ role: 'user', content: 'Earlier', references: [] }],
    ask: async () => ({ job: 'job' }),
    readJob: async () => ({ status: 'running', progress: { message: 'Reading', percent: 40 } }),
  };
  const ctx = { errorText: (failure: Error) => failure.message };
  const book = { id: 'book', data: { sources: [] }, signal, life: lifeOf(signal) };
  const talk = conversation({ ctx, routes } as never, book as never);
  void talk.ask('Why?');
  await vi.advanceTimersByTimeAsync(1200);
  await talk.openChat('earlier');
  expect(talk.state.said).toMatchObject([{ text: 'Earlier' }]);
  await talk.openChat('new');
  expect(talk.state.said).toMatchObject([{ text: 'Why?' }, { state: 'pending', text: 'Reading · 40%' }]);
  await vi.advanceTimersByTimeAsync(31 * 60_000);
  expect(talk.state.said.at(-1)).toMatchObject({ state: 'failed', text: expect.stringMatching(/./) });
  vi.useRealTimers();
});
