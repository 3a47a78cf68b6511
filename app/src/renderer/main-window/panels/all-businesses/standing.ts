// Sums up a business in one line, and tells whether anything in the business is worth showing.
import { plainLine } from '../../../../shared/plain-line.ts';
import type { BusinessMatter, BusinessStanding } from '../../../../shared/records/business.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { counted } from './figures.ts';

export const isLate = ({ due_at }: BusinessMatter, now = Date.now()) => (serverMs(due_at) || now) < now;

export const runsOnItsOwn = ({ review }: BusinessStanding) => Boolean(review?.on && review.autonomous);

export const reviewWords = ({ review }: BusinessStanding) => plainLine(review?.said?.text);

const ownGoal = ({ goals }: BusinessStanding) => goals?.find(({ whole_account }) => !whole_account);

export function status(
  business: BusinessStanding,
  now = Date.now(),
): { kind?: 'unread' | 'late'; text: string } {
  if (business.unread) return { kind: 'unread', text: '' };
  const late = business.matters?.find((matter) => isLate(matter, now));
  if (late) return { kind: 'late', text: late.title ?? '' };
  const text = reviewWords(business) || business.matters?.[0]?.title || ownGoal(business)?.title;
  return { text: text || plainLine(business.about) };
}

export const isNotSetUp = (business: BusinessStanding) =>
  !business.unread &&
  !business.about &&
  !reviewWords(business) &&
  !business.matters?.length &&
  !ownGoal(business);

/** Separates active businesses from quiet ones. If no business is active, all are listed. */
export function splitByActivity(businesses: BusinessStanding[], waitingIn: (id: string) => number) {
  const isQuiet = (one: BusinessStanding) =>
    isNotSetUp(one) && !counted(one).length && !one.review?.on && !waitingIn(one.id);
  const busy = businesses.filter((one) => !isQuiet(one));
  return busy.length
    ? { listed: busy, quiet: businesses.filter(isQuiet) }
    : { listed: businesses, quiet: [] };
}
