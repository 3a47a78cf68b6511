import { expect, test, vi } from 'vitest';
import { readBodyLimited } from './limited-body.ts';

function answerOf(pieces: string[], { ends = true, headers = {} } = {}) {
  const cancel = vi.fn(() => new Promise<void>(() => {}));
  const body = new ReadableStream({
    start(stream) {
      for (const piece of pieces) stream.enqueue(Buffer.from(piece));
      if (ends) stream.close();
    },
    cancel,
  });
  return { response: new Response(body, { headers }), cancel };
}

test('a body of exactly the limit arrives whole, with its progress', async () => {
  const onProgress = vi.fn();
  expect(String(await readBodyLimited(answerOf(['ab', 'cd']).response, 4, { onProgress }))).toBe('abcd');
  expect(onProgress.mock.calls).toEqual([[2], [4]]);
  expect(await readBodyLimited(new Response(null), 4)).toHaveLength(0);
});

const tooLarge = { code: 'too_large', message: 'response exceeds 4 bytes' };
test.each([
  ['announces too much', [], { 'content-length': '5' }, tooLarge],
  ['sends more than it announced', ['abc', 'de'], { 'content-length': '3' }, tooLarge],
  ['stalls', ['ab'], {}, { name: 'TimeoutError', message: 'transfer stalled' }],
])('one that %s fails and is cancelled', async (_, pieces, headers, failure) => {
  const { response, cancel } = answerOf(pieces, { ends: false, headers });
  await expect(readBodyLimited(response, 4, { idleTimeoutMs: 20 })).rejects.toMatchObject(failure);
  expect(cancel).toHaveBeenCalled();
  expect(response.body?.locked).toBe(false);
});
