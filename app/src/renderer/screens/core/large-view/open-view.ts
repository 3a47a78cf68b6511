// Which large view is open, what it shows, and which agent gets what the owner writes meanwhile.
import { hasEnded, nameOf, type Card } from '../board/card.ts';
import type { Wanted } from '../news.ts';
import { typeOfAddress, type Product } from '../results/products.ts';
import type { Member } from '../member.ts';
import type { Group } from './gallery.ts';

/** The open large view. `back` is the view that it returns to. */
export type LargeView = { back?: LargeView; pick?: string; isToManager?: boolean } & (
  | { of: 'card'; card: string }
  | { of: 'agent'; member: Member; isLoading: boolean; failure?: string }
  | { of: 'product'; product: Product }
  | { of: 'gallery'; group?: Group }
  | { of: 'system'; id: string }
);

/** The agent in the large view, who gets what the owner writes. */
export interface Target {
  card: Card | undefined;
  member: Member | undefined;
  name: string;
}

interface Work {
  /** The cards of the board, in order. */
  cards(): Card[];
  /** The latest work of an agent that has no card on the board; undefined until it was read. */
  latestOf(agentId: string): Card | undefined;
  memberOf(agentId: string): Member | undefined;
}

/** The view that opens, with the view to go back to. Undefined for a link that is no web address. */
export function largeViewOf(
  wanted: Wanted,
  before: LargeView | undefined,
  work: Work,
): LargeView | undefined {
  switch (wanted.of) {
    case 'system':
      return { of: 'system', id: wanted.id };
    case 'card':
      return { of: 'card', card: wanted.card.id };
    case 'product':
      return { of: 'product', product: wanted.product, back: before };
    case 'link': {
      const { address } = wanted;
      if (!/^(https?:|\/)/.test(address)) return undefined;
      const product = { url: address, title: '', type: typeOfAddress(address) };
      return { of: 'product', product, back: before?.of === 'product' ? before.back : before };
    }
    case 'agent': {
      const { member } = wanted;
      const cards = work.cards().filter(({ who }) => who === member.id);
      const card = cards.find((one) => !hasEnded(one)) ?? cards.at(-1);
      if (card) return { of: 'card', card: card.id };
      return { of: 'agent', member, isLoading: !work.latestOf(member.id) };
    }
  }
}

/** The work of the shown card or agent. Undefined if there is none, and if the view shows something else. */
export function cardOf(largeView: LargeView | undefined, { cards, latestOf }: Work): Card | undefined {
  if (largeView?.of === 'card') return cards().find(({ id }) => id === largeView.card);
  return largeView?.of === 'agent' ? latestOf(largeView.member.id) : undefined;
}

export function targetOf(largeView: LargeView | undefined, work: Work): Target | undefined {
  if (!largeView || largeView.isToManager || (largeView.of !== 'card' && largeView.of !== 'agent'))
    return undefined;
  const card = cardOf(largeView, work);
  const member = largeView.of === 'agent' ? largeView.member : card && work.memberOf(card.who);
  const name = member?.name ?? (card ? nameOf(card, undefined) : '');
  return name ? { card, member, name } : undefined;
}

/** The card before or after the open one; undefined past the first and the last card. */
export function neighbourCard(
  { card }: LargeView & { of: 'card' },
  by: 1 | -1,
  { cards }: Work,
): Card | undefined {
  const all = cards();
  return all[all.findIndex(({ id }) => id === card) + by];
}
