import { expect, test } from 'vitest';
import { newCard, type Card } from '../board/card.ts';
import type { Wanted } from '../news.ts';
import type { Member } from '../member.ts';
import { neighbourCard, cardOf, largeViewOf, targetOf, type LargeView } from './open-view.ts';

const card = (id: string, who: string, state: string): Card =>
  newCard({ id, who, state, agent: who, name: 'Sub-agent', goal: 'A film' } as Card);
const member = (id: string) => ({ id, name: `${id} the agent` }) as Member;
const cards = [card('page', 'omar', 'done'), card('film', 'omar', 'working'), card('mail', 'noa', 'done')];
const work = {
  cards: () => cards,
  latestOf: (id: string) => (id === 'eli' ? card('latest', 'eli', 'done') : undefined),
  memberOf: (id: string) => (id === 'omar' ? member(id) : undefined),
};
const from = {} as HTMLElement;
const gallery: LargeView = { of: 'gallery' };
const result: LargeView = {
  of: 'product',
  product: { url: '/a.png', title: '', type: 'image' },
  back: gallery,
};

test.each<[string, Wanted, LargeView | undefined, object | undefined]>([
  [
    'an agent at work',
    { of: 'agent', member: member('omar'), from },
    undefined,
    { of: 'card', card: 'film' },
  ],
  ['one that is done', { of: 'agent', member: member('noa'), from }, undefined, { of: 'card', card: 'mail' }],
  ['one without a card', { of: 'agent', member: member('eli'), from }, undefined, { isLoading: false }],
  ['one never seen', { of: 'agent', member: member('dan'), from }, undefined, { isLoading: true }],
  ['a link from the gallery', { of: 'link', address: '/p/x', from }, gallery, { back: gallery }],
  ['a link within a result', { of: 'link', address: 'https://x.test', from }, result, { back: gallery }],
  ['what is no web address', { of: 'link', address: 'file:///etc/passwd', from }, gallery, undefined],
])('which view opens for %s', (_, wanted, before, largeView) => {
  if (largeView) expect(largeViewOf(wanted, before, work)).toMatchObject(largeView);
  else expect(largeViewOf(wanted, before, work)).toBeUndefined();
});

test('the text box writes to the agent in the large view, unless the owner chose the manager', () => {
  const nameAt = (largeView: LargeView) => targetOf(largeView, work)?.name;
  expect([
    nameAt({ of: 'card', card: 'film' }),
    nameAt({ of: 'card', card: 'film', isToManager: true }),
    nameAt({ of: 'card', card: 'gone' }),
    nameAt({ of: 'agent', member: member('dan'), isLoading: true }),
    nameAt(result),
  ]).toEqual(['omar the agent', undefined, undefined, 'dan the agent', undefined]);
});

test('the arrows lead from card to card and stop at the ends', () => {
  const at = (id: string): LargeView & { of: 'card' } => ({ of: 'card', card: id });
  expect(cardOf(at('page'), work)).toBe(cards[0]);
  expect([
    neighbourCard(at('page'), 1, work)?.id,
    neighbourCard(at('page'), -1, work),
    neighbourCard(at('mail'), 1, work),
  ]).toEqual(['film', undefined, undefined]);
});
