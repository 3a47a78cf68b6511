// The sentences for entries of the content chat, and how its list of messages is put together.
import { formatSeconds, networkLabel } from '../../kits/social/index.ts';
import type { ChatAction, ChatMessage } from '../records.ts';
import { named, t } from '../words.ts';

export const isProposal = ({ type }: ChatAction) =>
  type === 'propose_approval' || type === 'propose_schedule';

const titleOf = (title: string) => title || t('chat.aVideo');

/** The sentence for what the agent did. Empty if there is none: the action is then left out. */
export function receiptText(action: ChatAction): string {
  const { type, isOk, error, seconds, effect, stage, name } = action;
  if (!isOk) return `${t('chat.receipts.failed')}: ${named('chat.errors', error, t('chat.errors.other'))}`;
  const values = {
    t: titleOf(action.title),
    at: formatSeconds(seconds),
    s: named('stageOne', stage),
    n: name,
  };
  if (type === 'comment' && seconds !== null) return t('chat.receipts.commentAt', values);
  if (type === 'add_rule' && effect === 'confirmed') return t('chat.receipts.ruleConfirmed');
  return type === 'failed' ? '' : named('chat.receipts', type, '', values);
}

export function proposalText(
  { type, version, title, platform, at }: ChatAction,
  writeTime?: (at: string) => string,
) {
  if (type === 'propose_approval') return t('chat.proposals.approve', { n: version, t: titleOf(title) });
  const w = writeTime ? writeTime(at) : at;
  return t('chat.proposals.schedule', { t: titleOf(title), p: networkLabel(platform), w });
}

export function systemText({ kind, facts }: ChatMessage): string {
  const { title, number, count, source } = facts;
  const values =
    kind === 'addressed'
      ? { n: count, v: number }
      : { n: number, by: source === 'mcp' ? t('chat.byClaude') : '' };
  return named('chat.system', kind, '', { ...values, t: titleOf(title) });
}

export const isWaiting = ({ role, state }: ChatMessage) =>
  role === 'owner' && (state === 'pending' || state === 'answering');

/** The time until the next poll, in milliseconds. */
export const pollDelay = (messages: readonly ChatMessage[]) => (messages.some(isWaiting) ? 2000 : 15_000);

/** Adds received messages to the known ones. A received message replaces its older version. */
export function mergeMessages(held: readonly ChatMessage[], received: readonly ChatMessage[]): ChatMessage[] {
  const all = new Map(held.map((message) => [message.id, message]));
  for (const message of received) all.set(message.id, message);
  return [...all.values()].sort(
    (one, other) => Number(one.created > other.created) - Number(one.created < other.created),
  );
}

export const latestUpdate = (messages: readonly ChatMessage[]) =>
  messages.reduce((latest, { updated }) => (updated > latest ? updated : latest), '');

/** Counts the answers that have changed something elsewhere in the hub. */
export const countRecorded = (messages: readonly ChatMessage[]) =>
  messages.filter(({ role, actions }) => role === 'assistant' && actions.some(({ isOk }) => isOk)).length;
