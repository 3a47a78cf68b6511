import { expect, test } from 'vitest';
import { missingIn, readRight, type Wish } from './system-rights.ts';

test.each<[Partial<Wish>, string | undefined]>([
  [{}, undefined],
  [{ phone: '' }, 'acc_perms_need_phone'],
  [{ appId: '' }, 'acc_perms_need_phone'],
  [{ scope: 'group', place: '' }, 'acc_perms_need_group'],
  [{ scope: 'agent', place: '' }, 'acc_perms_need_agent'],
  [{ scope: 'agent', place: 'noa' }, undefined],
])('a right with %j lacks %s', (more, missing) => {
  const wish: Wish = { appId: 'orders', phone: '052 1', name: '', scope: 'global', place: '', ...more };
  expect(missingIn(wish)).toBe(missing);
});

test('a right without a known scope holds everywhere', () => {
  expect(readRight({ id: 7, ctx_type: 'planet', grantee_id: 972521 })).toMatchObject({
    id: '7',
    scope: 'global',
    phone: '972521',
    by: '',
  });
});
