import { expect, test } from 'vitest';
import { allowedMethod, cleanHeaders } from './making-routes.ts';

test.each([
  ['GET', '/api/templates', true],
  ['GET', '/api/templates/', true],
  ['POST', '/api/templates', false],
  ['GET', '/api/templates/1', false],
  ['DELETE', '/api/contracts/a%2Fb/x@y:z/?next=/../a b', true],
  ['GET', '/api/contracts-public', false],
  ['GET', '/api/contracts//x', false],
  ['GET', '/api/contracts/../agents', false],
  ['GET', '/api/contracts/x#y', false],
  ['HEAD', '/api/contracts', false],
  ['PUT', '/api/connections/zernio-tiktok/x', true],
  ['GET', '/api/connections/instances', false],
  ['PATCH', '/api/session', true],
  ['GET', '/api/session/x', false],
  ['POST', '/api/revert/r1', true],
  ['POST', '/api/revert/..', false],
  ['POST', '/api/agents/a/runs/r/cancel', true],
  ['GET', '/api/agents/a/runs/r/cancel', false],
  ['POST', '/api/agents/a/runs/r', false],
  ['GET', '/api/auth/me', true],
  ['GET', '/api/auth/session-token', false],
])('%s %s is allowed: %s', (method, path, isAllowed) => {
  if (isAllowed) expect(allowedMethod(method, path)).toBe(method);
  else expect(() => allowedMethod(method, path)).toThrow(`screen path not allowed: ${method} ${path}`);
});

test('only the two headers pass, and only with a plain value', () => {
  const good = { 'X-App-Id': 'app_1.b:c-d', 'x-generation-request-id': 'a'.repeat(120) };
  expect(cleanHeaders({ ...good, Authorization: 'x', 'X-Business-Id': 'b' })).toEqual(good);
  for (const value of ['', 'a b', 'a\n', 'a'.repeat(121)])
    expect(cleanHeaders({ 'x-app-id': value })).toEqual({});
});
