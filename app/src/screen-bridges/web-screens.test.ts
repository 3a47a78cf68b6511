import { inflateSync } from 'node:zlib';
import { expect, test, vi } from 'vitest';
import { startPlatform } from '../platform/test-platform.ts';
import { askAboutRepetition } from '../platform/changing.ts';
import { CHECK_FIRST, NO_ANSWER } from '../shared/no-answer.ts';
import { webScreenFetch } from './web-screens.ts';

test('a payment that takes too long counts as unanswered, and isn’t made again unasked', async () => {
  const arrived = vi.fn(); // gets the request and never answers
  await startPlatform(arrived);
  askAboutRepetition(async () => false);
  const pay = () =>
    webScreenFetch({ method: 'POST', path: '/api/voice-flows/numbers/1/renew', timeoutMs: 1000 });
  await expect(pay()).rejects.toMatchObject({ code: NO_ANSWER });
  await expect(pay()).rejects.toMatchObject({ code: CHECK_FIRST });
  expect(arrived).toHaveBeenCalledOnce();
});

test('a field that the page doesn’t show is left out of lists, and nothing else changes', async () => {
  const answers = {
    '/api/a': '{"status":"open","employees":[{"name":"נועה","days":[1,2]}]}',
    '/api/b': 'days',
  };
  await startPlatform(({ url }, response) => void response.end(answers[url as keyof typeof answers]));
  const read = async (path: string) =>
    Buffer.from((await webScreenFetch({ path, omit: 'days' })).body).toString();
  expect(await read('/api/a')).toBe('{"status":"open","employees":[{"name":"נועה"}]}');
  expect(await read('/api/b')).toBe('days');
});

test('a large field of a list comes packed, and short fields stay as they are', async () => {
  const draft = { name: 'נועה', steps: Array(100).fill('Ask for the address') };
  const sent = JSON.stringify({ profiles: [{ id: 'a', draft }, { id: 'b' }] });
  await startPlatform((_, response) => void response.end(sent));
  const { body } = await webScreenFetch({ path: '/api/a', pack: 'draft' });
  const [first, second] = JSON.parse(Buffer.from(body).toString()).profiles;
  expect(second).toEqual({ id: 'b' });
  expect(first).toEqual({ id: 'a', draft: expect.any(String) });
  expect(first.draft.length).toBeLessThan(200);
  expect(JSON.parse(inflateSync(Buffer.from(first.draft, 'base64')).toString())).toEqual(draft);
});
