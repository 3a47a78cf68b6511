// Reads the platform's records of planned posts, and of the accounts on which they are published.
import { serverMs } from '../../shared/platform-time.ts';
import { asList, asNumber, asRecord, asText, listIn, texts } from '../host/index.ts';
import type { SocialAccount } from '../kits/social/index.ts';
import { readComments } from './audience-records.ts';
import { numberOrNull, readAccount } from './records.ts';

/** One post of a piece of content (item) on one account. */
export type Slot = ReturnType<typeof readSlot>;
export function readSlot(entry: unknown) {
  const slot = asRecord(entry);
  return {
    ...texts(slot, 'id', 'title', 'platform', 'format', 'status', 'error'),
    item: asText(slot.item_id),
    business: asText(slot.business_id) || 'default',
    poster: asText(slot.poster_url),
    /** An empty text stands for the network's first account. */
    account: asText(slot.account_id),
    /** When the post is published; 0 if no time is set. */
    at: serverMs(asText(slot.scheduled_at)),
    isReady: slot.ready_to_publish === true,
    published: serverMs(asText(slot.published_at)),
    address: asText(slot.post_url),
  };
}
export const readSavedSlot = (answer: unknown) => readSlot(asRecord(answer).slot ?? answer);

/** Whether a post can still be moved, changed and removed. Only planned and failed posts can. */
export const isOpen = ({ status }: Pick<Slot, 'status'>) => status === 'planned' || status === 'failed';

export type Suggestion = ReturnType<typeof readSuggestion>;
export function readSuggestion(entry: unknown) {
  const { platform, at_utc, basis, posts, window } = asRecord(entry);
  return {
    platform: asText(platform),
    at: serverMs(asText(at_utc)),
    isOwn: basis === 'own_results',
    posts: asNumber(posts),
    window: asText(window),
  };
}

/**
 * A problem that prevents publishing a post (`isBlocking`) or is only a warning. `fix` is the fix that the platform
 * offers.
 */
export type PostProblem = ReturnType<typeof readProblem>;
function readProblem(entry: unknown) {
  const { severity, fix_params } = asRecord(entry);
  return {
    isBlocking: severity === 'block',
    ...texts(entry, 'message', 'message_he', 'fix'),
    params: asRecord(fix_params),
  };
}
export const readProblems = (answer: unknown) => listIn(answer, 'problems').map(readProblem);

const readAttempt = (entry: unknown) => {
  const { at, outcome, error } = asRecord(entry);
  return { at: serverMs(asText(at)), outcome: asText(outcome), error: asText(error) };
};

export type PostDetails = ReturnType<typeof readPostDetails>;
export function readPostDetails(answer: unknown) {
  const told = asRecord(answer);
  const slot = readSlot(told.slot);
  const item = asRecord(told.item);
  const { views, likes, comments, shares } = asRecord(told.metrics);
  return {
    slot: {
      ...slot,
      status: asText(told.status) || slot.status,
      address: asText(told.post_url) || slot.address,
    },
    item: asText(item.id) || slot.item,
    title: asText(item.title) || slot.title,
    metrics: {
      views: numberOrNull(views),
      likes: numberOrNull(likes),
      comments: numberOrNull(comments),
      shares: numberOrNull(shares),
    },
    attempts: asList(told.attempts ?? asRecord(told.slot).attempts_log).map(readAttempt),
    problems: readProblems(told),
    comments: readComments(told).map((comment) => ({ ...comment, slot: comment.slot || slot.id })),
    mayRetry: told.can_retry !== false,
  };
}

export interface Account extends SocialAccount {
  id: string;
  /** Whether the account must be connected again. */
  isLost: boolean;
}

/** How many accounts the owner may connect, and how many of these are used. */
export function readAccountSlots(entry: unknown) {
  const { enforced, bypass, can_connect, used, pending, allowance, price_usd } = asRecord(entry);
  return {
    isCounted: enforced === true && bypass !== true,
    mayConnect: can_connect !== false,
    used: asNumber(used) + asNumber(pending),
    allowance: asNumber(allowance),
    price: numberOrNull(price_usd),
  };
}

export type Accounts = ReturnType<typeof readAccounts>;
export function readAccounts(answer: unknown) {
  const { available, slots, platforms } = asRecord(answer);
  const all = listIn(answer, 'accounts').map((entry) => {
    const account = asRecord(entry);
    const status = asText(account.status);
    const read: Account = {
      ...readAccount(entry),
      id: asText(account.account_id),
      isLost: !!status && status !== 'connected',
    };
    return { isPlanned: account.planned === true, read };
  });
  return {
    isAvailable: available !== false,
    connected: all.filter(({ isPlanned }) => !isPlanned).map(({ read }) => read),
    /** Accounts that the owner wants, but hasn't connected yet. */
    planned: all.filter(({ isPlanned }) => isPlanned).map(({ read }) => read),
    slots: slots ? readAccountSlots(slots) : undefined,
    /** Networks that can be connected. An empty list stands for all. */
    offered: asList(platforms).map((one) => (typeof one === 'string' ? one : asText(asRecord(one).id))),
  };
}
