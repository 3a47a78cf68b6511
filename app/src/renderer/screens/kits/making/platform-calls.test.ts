import { expect, test } from 'vitest';
import { encodedPath, qs } from './platform-calls.ts';

test.each([
  ['/api/uploads/photo (1)+a,b~.png?q=a b', '/api/uploads/photo%20%281%29%2Ba%2Cb%7E.png?q=a b'],
  ['/api/uploads/a%20b/50%.png', '/api/uploads/a%20b/50%25.png'],
  ['/api/uploads/תמונה#1.png', '/api/uploads/%D7%AA%D7%9E%D7%95%D7%A0%D7%94%231.png'],
  ['/api/apps/app_1.b:c@d-e', '/api/apps/app_1.b:c@d-e'],
])('the path %s is sent as %s', (path, sent) => expect(encodedPath(path)).toBe(sent));

test('a query leaves out what is missing, but not 0 and false', () => {
  expect(qs({ a: 0, b: '', c: null, d: false, e: 'x y' })).toBe('?a=0&d=false&e=x+y');
  expect(qs({ a: undefined })).toBe('');
});
