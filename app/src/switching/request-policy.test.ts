import { expect, test } from 'vitest';
import { isStaticResource, requestGuard, type SealRequest } from './core/seal-rules.ts';
import { observedRequest, sourceRequestDecision } from './request-policy.ts';

const origin = 'https://office.example';
const rules = { requestGuard, isStaticResource };
const judge = (request: Partial<SealRequest> & { url: string }) =>
  sourceRequestDecision(rules, origin, { ...request, url: request.url.replace(/^\//, `${origin}/`) });

test('only requests that read by method, path and parameters are allowed', () => {
  const reads: (string | SealRequest)[] = [
    '/orders/new',
    '/orders/5/edit',
    '/settings',
    '/addresses',
    '/list?action=archive_all',
    '/surveys/7/take',
    '/data/set?mode=grid',
    '/orders?status=open&commit=Search',
    '/orders?submit=Submit',
    '/orders?submit=Clear',
    '/orders/form?Create=1',
    '/orders?is_delete=1&update_time=2024-05&delete=',
    '/report.pdf?token=abc',
    '/shop/wp-admin/import.php',
    '/wp-admin/update-core.php',
    { url: '/orders', method: 'OPTIONS' },
    { url: '/static/js/delete-Bx7q9LmZk.js', resourceType: 'script' },
    { url: '/static/admin/cancel.js', resourceType: 'script' },
    { url: '/wp-admin/js/password-toggle.min.js', resourceType: 'script' },
    { url: '/scripts/update.js', resourceType: 'script' },
    { url: '/plugins/crew/delete-user.js?ver=6.1', resourceType: 'script' },
    { url: '/images/delete.png', resourceType: 'image' },
    { url: 'https://cdn.example/assets/app.js', resourceType: 'script' },
  ];
  const refusals: [request: string | SealRequest, reason: string][] = [
    ['/api/deleteUser', 'get-action-path:deleteUser'],
    ['/users/delete/5', 'get-action-path:delete'],
    ['/api/deleteCustomerPermanently', 'get-action-path:deleteCustomerPermanently'],
    ['/files/delete/a.pdf', 'unsafe-url'],
    ['/admin/clear-cache?type=thumbnails', 'get-action-path:clear-cache'],
    ['/admin/import.php', 'get-action-path:import'],
    ['/wp-admin/update-core.php?action=do-core-upgrade', 'get-action-path:update-core'],
    ['/wp-admin/update.php', 'get-action-path:update'],
    [{ url: '/wp-admin/import.php', method: 'POST' }, 'method:POST'],
    ['/list?mode=grid&task=save', 'get-action-param:save'],
    [
      '/list?action=delete_all_customers_and_whatever_they_ordered',
      'get-action-param:delete_all_customers_and_whatever_they_o',
    ],
    ['/list?id=5;action=delete', 'get-action-param:delete'],
    ['/ajax?call=add-on&act=enable', 'get-action-param:enable'],
    ['/order?id=5;Action=SetPaid', 'get-action-param:SetPaid'],
    ['/order?id=5;Action=Take', 'get-action-param:Take'],
    ['/users.php?delete=5', 'get-action-param:delete'],
    ['/search?name=all;SavedSearchSave=Speichern', 'get-action-param:SavedSearchSave'],
    ['/rules?id=0&MoveRuleDown=1', 'get-action-param:MoveRuleDown'],
    ['/search?Update=Aktualisieren', 'get-action-param:Update'],
    ['/search?name=all&submit=Save+changes', 'get-action-param:submit'],
    ['/helpers/toggle/star?id=5', 'unsafe-url'],
    ['/orders/%64elete/all', 'unsafe-url'],
    ['/list?access_token=1', 'unsafe-url'],
    ['/list?q=qve2sw', 'synthetic-marker'],
    ['/list?_method=DELETE', 'method:DELETE'],
    [{ url: '/api/delete.js?v=2', resourceType: 'script' }, 'get-action-path:delete.js'],
    [{ url: '/api/delete-user.js?id=2', resourceType: 'script' }, 'get-action-path:delete-user.js'],
    [{ url: '/images/delete', resourceType: 'image' }, 'get-action-path:delete'],
    [{ url: '/orders', method: 'PUT' }, 'method:PUT'],
    [{ url: '/orders', method: 'POST', body: '_method=GET' }, 'method:POST'],
    [{ url: '/orders', method: 'POST', body: 'a=1&_method=delete' }, 'method:DELETE'],
    [{ url: '/orders', methodOverride: 'patch' }, 'method:PATCH'],
    ['https://elsewhere.example/api', 'foreign-source'],
    ['wss://office.example/live', 'foreign-source'],
    ['nonsense', 'invalid-request'],
  ];
  const asked = (request: string | SealRequest) => (typeof request === 'string' ? { url: request } : request);
  expect(reads.filter((request) => !judge(asked(request)).allow)).toEqual([]);
  expect(refusals.map(([request]) => [request, judge(asked(request)).reason])).toEqual(refusals);
  expect(refusals.filter(([request]) => judge(asked(request)).allow)).toEqual([]);
});

test('the CRM that reads by POST may send only its exact read calls', () => {
  const host = 'https://app.fireberry.example';
  const ask = (path: string, body: object, more: Partial<SealRequest> = {}) =>
    requestGuard({
      method: 'POST',
      url: host + path,
      body: JSON.stringify(body),
      resourceType: 'xhr',
      ...more,
    }).allow;
  const query = { objectType: 1, fields: 'name' };
  const view = '/api/v2/views/7/default';
  expect([
    ask('/api/query', query),
    ask(`${view}/data`, { conditions: [{}] }),
    ask(`${view}/count`, { query: { conditions: [] } }),
    ask('/api/v2/metadata/fields/3', { additionalFields: ['a.b'] }),
  ]).toEqual([true, true, true, true]);
  expect([
    ask('/api/query', { ...query, extra: 1 }),
    ask('/api/query', { ...query, objectType: 0 }),
    ask('/api/query', { ...query, fields: [] }),
    ask('/api/query?a=1', query),
    ask('/api/query', query, { methodOverride: 'DELETE' }),
    ask('/api/query', query, { url: 'https://app.fireberry.example:444/api/query' }),
    ask(`${view}/count`, { conditions: [] }),
    ask(`${view}/update`, {}),
  ]).toEqual(Array(8).fill(false));
});

test('a request that the debugger saw without its body stays undecided', () => {
  const seen = { method: 'POST', url: `${origin}/api/query`, headers: {}, hasPostData: true };
  expect(sourceRequestDecision(rules, origin, observedRequest(seen)).allow).toBe(null);
  const overridden = { ...seen, headers: { 'X-HTTP-Method-Override': 'DELETE' } };
  expect(sourceRequestDecision(rules, origin, observedRequest(overridden)).allow).toBe(false);
});
