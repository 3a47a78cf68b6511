import { afterEach, expect, test, vi } from 'vitest';
import { friendlyError } from './failure-sentences.ts';
import { setLang, t, type WordKey } from './lookup.ts';

vi.stubGlobal('document', { documentElement: {} });
afterEach(() => setLang('en'));

const wrapped = (message: string) =>
  new Error(`Error invoking remote method 'agents:list': Error: ${message}`);

test.each<[WordKey, unknown]>([
  ['err_not_found', wrapped('GET /api/agents/7 -> 404 [qv:404:]')],
  ['err_not_found', wrapped('GET /api/agents/7 -> 404')],
  ['err_not_found', { message: 'no such agent', status: 500 }],
  ['err_signed_out', { message: 'login failed (401)', status: 401 }],
  ['err_credits', new Error('Out of credits')],
  ['err_forbidden', wrapped('no [qv:403:]')],
  ['err_conflict', wrapped('no [qv:409:]')],
  ['err_too_large', new Error('file_too_large')],
  ['err_busy', wrapped('slow down [qv:429:]')],
  ['err_server', wrapped('timeout [qv:503:]')],
  ['err_timeout', new Error('The operation was aborted due to timeout')],
  ['err_timeout', wrapped('terminated [qv::UND_ERR_BODY_TIMEOUT]')],
  ['err_offline', wrapped('read [qv::ECONNRESET]')],
  ['err_offline', new TypeError('fetch failed')],
  ['err_offline', wrapped('fetch failed [qv::EACCES]')],
  ['err_disk_full', wrapped('ENOSPC: no space left on device, write [qv::ENOSPC]')],
  ['err_file_denied', "EACCES: permission denied, open '/mnt/network/a'"],
  ['err_disk_read_only', { message: 'not written', code: 'EROFS' }],
  ['err_file_unusable', wrapped('EISDIR: illegal operation on a directory, read [qv::EISDIR]')],
  ['err_generic', new Error('EXDEV: cross-device link not permitted')],
  ['err_restart', wrapped("No handler registered for 'x:y'")],
  ['err_invalid', wrapped('[qv:422:]')],
  ['err_generic', wrapped('TypeError: x is undefined')],
  ['err_generic', new Error('name_taken')],
  ['err_generic', new Error('Teapot')],
  ['err_generic', new Error(`A ${'long '.repeat(40)}story`)],
  ['err_generic', undefined],
])('%s', (key, failure) => {
  expect(friendlyError(failure)).toBe(t(key));
});

test('a sentence that the owner can read stays, another becomes the fallback', () => {
  const english = wrapped('This offer has ended. [qv:410:]');
  const hebrew = { message: 'המבצע הסתיים', status: 410 };
  expect(friendlyError(english)).toBe('This offer has ended.');
  setLang('fr');
  expect(friendlyError(hebrew)).toBe('המבצע הסתיים');
  expect(friendlyError(english)).toBe(t('err_generic'));
  expect(friendlyError(english, 'businesses_failed')).toBe(t('businesses_failed'));
});
