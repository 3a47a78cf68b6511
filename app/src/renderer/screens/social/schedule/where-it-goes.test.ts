import { expect, test } from 'vitest';
import { readCatalog } from '../limits/catalog.ts';
import type { Account, Slot } from '../post-records.ts';
import type { Kind } from '../records.ts';
import { onNetwork, whereItGoes, type Wish } from './where-it-goes.ts';

const catalog = readCatalog({
  platforms: [
    { id: 'instagram', post: { kinds: ['image'] }, reel: { kinds: ['video'] } },
    { id: 'tiktok', post: { kinds: ['video'] } },
  ],
});
const accounts = [{ id: 'olive', platform: 'instagram' } as Account];
const hub = {
  accounts: (network = '') => accounts.filter(({ platform }) => !network || platform === network),
  usualAccount: (network: string) => (network === 'instagram' ? 'olive' : ''),
  isAccountChosen: () => true,
};
/** A post that was planned when the network still accepted texts. */
const slot = { platform: 'tiktok', account: 'second', format: 'story' } as Slot;
const nothing: Wish = { network: '', account: '', format: '' };
const asIs = onNetwork('tiktok', nothing, slot);

test.each<{ case: string; wish?: Partial<Wish>; kind?: Kind; slot?: Slot; goes: string }>([
  { case: 'no wish', kind: 'image', goes: 'instagram olive post' },
  { case: 'a video', kind: 'video', goes: 'instagram olive reel' },
  {
    case: 'a network that refuses it',
    wish: { network: 'tiktok' },
    kind: 'image',
    goes: 'instagram olive post',
  },
  { case: 'a form that is refused', wish: { format: 'reel' }, kind: 'image', goes: 'instagram olive post' },
  { case: 'an unknown kind', wish: { network: 'tiktok', format: 'reel' }, goes: 'tiktok  reel' },
  {
    case: 'another account',
    wish: { network: 'instagram', account: 'b' },
    kind: 'image',
    goes: 'instagram b post',
  },
  {
    case: 'the account of another network',
    wish: { network: 'tiktok', account: 'b' },
    kind: 'image',
    goes: 'instagram olive post',
  },
  { case: 'a planned post as it is', wish: asIs, slot, kind: 'text', goes: 'tiktok second story' },
  {
    case: 'a planned post elsewhere',
    wish: onNetwork('instagram', asIs, slot),
    slot,
    kind: 'image',
    goes: 'instagram olive post',
  },
  { case: 'a text that nobody takes', kind: 'text', goes: '  post' },
])('$case goes out on: $goes', ({ wish, kind, slot, goes }) => {
  const { network, account, format } = whereItGoes(
    { ...nothing, ...wish },
    { kind, platforms: [], slot, catalog },
    hub,
  );
  expect([network, account, format].join(' ')).toBe(goes);
});

test('a planned post can go back to its own network, whatever the catalog says', () => {
  const wish = onNetwork('instagram', asIs, slot);
  expect(whereItGoes(wish, { kind: 'image', platforms: [], slot, catalog }, hub).offered).toContain('tiktok');
});
