import { expect, test } from 'vitest';
import { MARK, marked } from './error-mark.ts';

const failure = (message: string, more: object) => Object.assign(new Error(message), more);

test.each([
  [failure('Not Found', { status: 404 }), 'Not Found [qv:404:]'],
  [failure('missing', { code: 'not_installed' }), 'missing [qv::not_installed]'],
  [failure('plain', {}), 'plain'],
  [failure('again [qv:500:old]', { status: 409 }), 'again [qv:409:]'],
  [failure('odd', { code: `a b/c:d.${'x'.repeat(50)}` }), `odd [qv::abcd.${'x'.repeat(35)}]`],
  [failure('', { code: 7 }), 'Error [qv::7]'],
  [new DOMException('too late', 'TimeoutError'), 'too late [qv::TimeoutError]'],
  ['just text', 'just text'],
  [undefined, 'error'],
])('%s crosses as "%s"', (thrown, message) => {
  const crossing = marked(thrown);
  expect(crossing.message).toBe(message);
  expect(marked(crossing).message).toBe(message);
  expect(MARK.test(message)).toBe(message.includes('[qv:'));
});

test('status and code stay on the failure, only when there are any', () => {
  expect(marked(failure('x', { status: 409, code: 'stale' }))).toMatchObject({ status: 409, code: 'stale' });
  expect(Object.keys(marked(failure('x', { status: 'no number' })))).toEqual([]);
});
