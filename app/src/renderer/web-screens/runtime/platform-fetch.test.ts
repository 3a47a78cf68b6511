import { beforeEach, expect, test, vi } from 'vitest';
import { readUpToDate } from '../../shared/changes-made.ts';
import { platformFetch, serializeFetchBody } from './platform-fetch.ts';

const { webScreenFetch } = vi.hoisted(() => ({ webScreenFetch: vi.fn() }));
vi.mock('../../shared/qv2.ts', () => ({ qv2: { webScreenFetch } }));
beforeEach(() => void webScreenFetch.mockReset());

const bytes = (text: string) => new TextEncoder().encode(text);

test('a body crosses the bridge as text, bytes or a form', async () => {
  const form = new FormData();
  form.append('note', 'x');
  form.append('file', new File(['ab'], ''));
  expect(
    await Promise.all(
      [form, new Blob(['ab'], { type: 'a/b' }), bytes('xab').subarray(1), 7].map(serializeFetchBody),
    ),
  ).toEqual([
    {
      form: [
        ['note', 'x'],
        ['file', { name: 'file', type: 'application/octet-stream', data: bytes('ab') }],
      ],
    },
    { data: bytes('ab'), type: 'a/b' },
    { data: bytes('ab') },
    { text: '7' },
  ]);
});

test('a refusal is an answer, one without a body too, and an abort doesn’t wait for the platform', async () => {
  webScreenFetch.mockResolvedValueOnce({ status: 409, statusText: '', headers: {}, body: bytes('{"a":1}') });
  const refused = await platformFetch('/api/x', { method: 'post', headers: { A: 'b' }, body: '{}' });
  expect([refused.status, await refused.json()]).toEqual([409, { a: 1 }]);
  expect(webScreenFetch).toHaveBeenCalledWith({
    method: 'POST',
    path: '/api/x',
    headers: { a: 'b' },
    body: { text: '{}' },
  });
  webScreenFetch.mockResolvedValueOnce({ status: 204, statusText: '', headers: {}, body: bytes('') });
  expect(await (await platformFetch('/api/x')).text()).toBe('');

  webScreenFetch.mockReturnValueOnce(new Promise(() => {}));
  const end = new AbortController();
  const waiting = platformFetch('/api/x', { signal: end.signal });
  end.abort();
  await expect(waiting).rejects.toMatchObject({ name: 'AbortError', message: 'The operation was aborted.' });
});

test('what was requested before a change and arrives after it is read again, also if that happens again', async () => {
  const answer = { status: 200, statusText: '', headers: {}, body: bytes('') };
  const arrivals: (() => void)[] = [];
  const late = () => new Promise((resolve) => arrivals.push(() => resolve(answer)));
  webScreenFetch.mockImplementation(({ method = 'GET' }) =>
    method === 'GET' ? late() : Promise.resolve(answer),
  );
  const reading = readUpToDate(
    () => platformFetch('/api/list'),
    () => true,
  );
  for (const count of [1, 2]) {
    await expect.poll(() => arrivals.length).toBe(count);
    await platformFetch(`/api/list/${count}`, { method: 'DELETE' });
    arrivals.at(-1)!();
  }
  await expect.poll(() => arrivals.length).toBe(3);
  arrivals.at(-1)!();
  await reading;
  expect(arrivals).toHaveLength(3);
});
