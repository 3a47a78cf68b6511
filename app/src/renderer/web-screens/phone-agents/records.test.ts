import { deflateSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { readCheckoutReturn } from './checkout-return.ts';
import { firstWhole, readList, readProfile, readProfiles } from './records.ts';
import { filterTemplates, readTemplate, withChanged } from './templates/templates.ts';

const draft = { later: 1, topics: [], nodes: [{ tone: 'x', exits: [], required: [], id: 'a' }], fields: [] };

test('a flow is kept as it came, and one that can’t be read doesn’t hide the others', () => {
  expect(readProfile({ id: 'one', draft }).draft).toBe(draft);
  const broken = { ...draft, nodes: [{ id: 'a', exits: [] }] };
  expect(() => readProfile({ id: 'two', draft: broken })).toThrow('unreadable_flow');
  const read = readProfiles({
    profiles: [
      { id: 'two', draft: broken },
      { id: 'one', draft },
    ],
  });
  expect(read.map(({ id }) => id)).toEqual(['one']);
});

test('the first agent of a list that can be read is opened, from its packed flow', async () => {
  const packed = (flow: object) => deflateSync(JSON.stringify(flow)).toString('base64');
  const list = readList({
    profiles: [
      { id: 'two', draft: packed({ nodes: 1 }) },
      { id: 'one', draft: packed(draft) },
    ],
  });
  expect(await firstWhole(list)).toMatchObject({ id: 'one', draft });
  expect(await firstWhole(list.slice(0, 1))).toBeUndefined();
});

test.each([
  ['numbers=1', undefined],
  ['voice_credits=paid', undefined],
  ['panel=wallet', { tab: 'wallet', setup: '', pack: '', session: '' }],
  [
    'panel=numbers&voice_auto_recharge=cancelled',
    { tab: 'numbers', setup: 'cancelled', pack: '', session: '' },
  ],
  [
    'voice_credits=success&session_id=cs_abc_123',
    { tab: 'wallet', setup: '', pack: 'success', session: 'cs_abc_123' },
  ],
  ['voice_credits=success&session_id=cs_12345', { tab: 'wallet', setup: '', pack: 'success', session: '' }],
])('the address of a return from a payment is read: %s', (query, read) => {
  expect(readCheckoutReturn(new URLSearchParams(query))).toEqual(read);
});

test('templates are found by words of their name and description, and move between the lists', () => {
  const made = (own: object) =>
    readTemplate({ source: 'saved', status: 'active', category: 'service', ...own });
  const clinic = made({ id: 'clinic', name: 'Front desk', description: 'For a clinic' });
  const shop = made({ id: 'shop', name: 'Shop', source: 'builtin', category: 'sales' });
  const find = (view: 'saved' | 'builtin' | 'archived', search: string, category = '') =>
    filterTemplates([clinic, shop], { view, search, category }).map(({ id }) => id);
  expect([find('saved', ' CLINIC '), find('builtin', ''), find('archived', '', 'sales')]).toEqual([
    ['clinic'],
    ['shop'],
    ['shop'],
  ]);
  const archived = { ...clinic, status: 'archived' as const };
  expect(withChanged([clinic, shop], archived, 'saved')).toEqual([shop]);
  expect(withChanged([archived], clinic, 'archived')).toEqual([]);
  expect(withChanged([clinic], archived, 'archived')).toEqual([archived]);
});
