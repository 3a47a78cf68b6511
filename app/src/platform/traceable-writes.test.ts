import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { CHECK_FIRST, DECIDED_BEFORE, NO_ANSWER, NOT_ARRIVED } from '../shared/no-answer.ts';
import { api } from './client.ts';
import { startPlatform } from './test-platform.ts';
import { messageIn } from './traceable-writes.ts';
import { forgetChanges } from './change-register.ts';
import { askAboutRepetition } from './changing.ts';

afterEach(forgetChanges);

/** Starts a platform that never answers a change, and answers GET requests with the values in `now`. */
async function losing(now: Record<string, () => unknown>) {
  const sent: string[] = [];
  await startPlatform(({ method, url = '' }, response) => {
    const [path = ''] = url.split('?', 1);
    if (method === 'GET') return void response.end(JSON.stringify(now[path]?.() ?? {}));
    sent.push(path);
    response.destroy();
  });
  const question = vi.fn(async () => false);
  askAboutRepetition(question);
  return { sent, question };
}

const now = (ms = 0) => new Date(Date.now() + ms).toISOString().replace('Z', '');
const write = (content: string, created_at: string) => ({
  id: created_at,
  role: 'user',
  content,
  created_at,
});

test('a message that arrived is answered as if its answer had come, and an older one like it is none', async () => {
  const messages = [write('Yes', now(-9000))];
  const { sent, question } = await losing({
    '/api/agents/a/conversations/c/messages': () => ({ messages }),
    '/api/agents/a/runs': () => ({ runs: [{ id: 'r', conversation_id: 'c', created_at: now() }] }),
  });
  const say = (message: string) =>
    api('POST', '/api/agents/a/chat/start', { message, conversation_id: 'c', metadata: { at: now() } });
  await expect(say('Yes')).rejects.toMatchObject({ code: NOT_ARRIVED });

  messages.push(write('Yes', now()));
  expect(await say('Yes')).toMatchObject({ conversation: { id: 'c' }, run_id: 'r' });
  expect(sent).toHaveLength(1);

  messages.push(write('And rye', now(900)));
  expect(await say('And rye')).toMatchObject({ messages: [{ content: 'And rye' }] });
  expect(question).not.toHaveBeenCalled();
}, 20_000);

test('the same words in another conversation are another message', () => {
  const said = (message: string, conversation_id?: string) =>
    messageIn({ path: '/api/agents/a/chat/start', fields: { message, conversation_id } });
  expect(said('Yes ', 'c')).toBe(said('Yes', 'c'));
  expect(said('Yes', 'd')).not.toBe(said('Yes', 'c'));
  expect(said('Yes')).not.toBe(said('Yes', 'c'));
});

test('where it may be any of several runs, the owner is asked', async () => {
  const runs = ['r', 's'].map((id) => ({ id, created_at: now(900) }));
  const { sent, question } = await losing({ '/api/agents/a/runs': () => ({ runs }) });
  const run = () => api('POST', '/api/agents/a/goals/g/run-now', {});
  await expect(run()).rejects.toMatchObject({ code: NO_ANSWER });
  await expect(run()).rejects.toMatchObject({ code: CHECK_FIRST });
  expect([sent.length, question.mock.calls.length]).toEqual([1, 1]);

  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  await expect(run()).rejects.toThrow(); // an hour later the same request counts as a new run
  expect([sent.length, question.mock.calls.length]).toEqual([2, 1]);
}, 30_000);

test('what a slow platform is still at isn’t begun again without a question, though nothing shows yet', async () => {
  const { question } = await losing({});
  const sent: string[] = [];
  await startPlatform(({ method, url = '' }, response) => {
    if (method === 'GET') response.end('{}');
    else sent.push(url);
  });
  const write = () => api('POST', '/api/agents/a/tasks', { title: 'Order rye' }, { timeoutMs: 100 });
  await expect(write()).rejects.toMatchObject({ code: NO_ANSWER });
  await expect(write()).rejects.toMatchObject({ code: CHECK_FIRST });
  expect([sent.length, question.mock.calls.length]).toEqual([1, 1]);
}, 20_000);

test('a decision that arrived counts, and the other one isn’t sent after it', async () => {
  let approvals = [{ id: 'p' }];
  const { sent, question } = await losing({
    '/api/agents/approvals': () => ({ approvals }),
    '/api/agents/businesses/overview': () => ({ waiting: [{ id: 'q' }] }),
  });
  const decide = (word: string) => api('POST', `/api/agents/approvals/p/${word}`, {});
  await expect(decide('approve')).rejects.toMatchObject({ code: NOT_ARRIVED });
  approvals = [];
  await expect(decide('reject')).rejects.toMatchObject({ code: DECIDED_BEFORE });
  expect(await decide('approve')).toMatchObject({ status: 'approved' });

  const elsewhere = { headers: { 'X-Business-Id': '' } };
  await expect(api('POST', '/api/agents/approvals/q/approve', {}, elsewhere)).rejects.toMatchObject({
    code: NOT_ARRIVED,
  });
  expect(sent).toHaveLength(2);
  expect(question).not.toHaveBeenCalled();
}, 20_000);
