// What the platform counts for each avatar. A figure that the platform doesn't know is shown as a dash, never as 0.
import { formatNumber } from '../../../words/figures.ts';
import { asNumber, asRecord, asText } from '../../host/index.ts';
import type { Avatar } from '../records.ts';
import { t } from '../words.ts';

export interface Figures {
  id: string;
  imageUrl: string;
  conversations: unknown;
  ended: unknown;
  leads: unknown;
  active: number;
  needsAttention: number;
  /** Whether the true numbers may be higher than `conversations` and `ended`. */
  hasMoreCalls: boolean;
  /** Whether the true number may be higher than `leads`. */
  hasMoreLeads: boolean;
}

export interface Overview {
  figures: Map<string, Figures>;
  sampledAt: string;
  /** How complete the avatar provider's figures are. The owner is told if this is "partial" or "unavailable". */
  provider: string;
}

function readFigures(value: unknown): Figures {
  const told = asRecord(value);
  return {
    id: asText(told.id),
    imageUrl: asText(told.image_url),
    conversations: told.conversations,
    ended: told.ended,
    leads: told.leads,
    active: asNumber(told.active),
    needsAttention: asNumber(told.needs_attention),
    hasMoreCalls: told.conversation_status === 'partial',
    hasMoreLeads: told.leads_status === 'partial',
  };
}

export function readOverview(answer: unknown): Overview {
  const { avatars, sampled_at, provider } = asRecord(answer);
  if (!Array.isArray(avatars)) throw new Error('no figures');
  return {
    figures: new Map(avatars.map(readFigures).map((one) => [one.id, one])),
    sampledAt: asText(sampled_at),
    provider: asText(asRecord(provider).status),
  };
}

export function figureText(value: unknown, isBound = false): string {
  if (typeof value !== 'number' || !Number.isInteger(value) || value < 0) return '—';
  return isBound ? `${t('a:dashboardCopy.atLeast')} ${formatNumber(value)}` : formatNumber(value);
}

/** A text that changes whenever an avatar is added, removed or saved, so that the figures are read again. */
export const versionKey = (avatars: readonly Avatar[]) =>
  avatars
    .map(({ id, revision }) => `${id}:${revision}`)
    .sort()
    .join('|');
