// The conditions that select an audience; all must hold. The platform evaluates them. Conditions that the app doesn't
// know are sent back unchanged.
import { readNumber } from '../../kit/index.ts';
import { latestDays } from '../analytics/report-period.ts';

export interface EngagementCondition {
  event: 'click' | 'open' | 'delivered' | 'read';
  channel: '' | 'email' | 'whatsapp_template' | 'sms';
  /** The first day, in UTC. `end` is the last day. */
  start: string;
  end: string;
  min_messages?: number | null;
  max_messages?: number | null;
  exclude_suspected?: boolean;
  campaign_id?: string;
  url?: string;
}

interface NumericCondition {
  field: string;
  min?: string;
  max?: string;
}

export interface AudienceFilters {
  list_ids?: string[];
  tags_any?: string[];
  tags_all?: string[];
  tags_none?: string[];
  search?: string;
  engagement?: EngagementCondition;
  field_numeric?: NumericCondition[];
  [other: string]: unknown;
}

const known = new Set(
  'status engagement field_numeric channel list_ids tags_any tags_all tags_none search'.split(' '),
);

export const hasFurtherConditions = (filters: AudienceFilters) =>
  Object.keys(filters).some((key) => !known.has(key));

export const withoutFurtherConditions = (filters: AudienceFilters): AudienceFilters =>
  Object.fromEntries(Object.entries(filters).filter(([key]) => known.has(key)));

export function without(filters: AudienceFilters, key: string): AudienceFilters {
  const { [key]: _, ...others } = filters;
  return others;
}

/** The first values of a new condition: clicks in the last 30 days. */
export const newEngagement = (now = Date.now()): EngagementCondition => ({
  event: 'click',
  channel: '',
  ...latestDays(now),
  min_messages: 1,
  exclude_suspected: true,
});

export const MOST_NUMERIC = 20;

/** Makes a condition from the typed values; undefined while they make no valid one. */
export function numericCondition(field: string, min: string, max: string): NumericCondition | undefined {
  const [from, to] = [readNumber(min), readNumber(max)];
  const isHalfTyped = (min.trim() && from === undefined) || (max.trim() && to === undefined);
  if (!field.trim() || isHalfTyped || (from === undefined && to === undefined)) return undefined;
  if (from !== undefined && to !== undefined && from > to) return undefined;
  return {
    field: field.trim(),
    ...(from !== undefined && { min: String(from) }),
    ...(to !== undefined && { max: String(to) }),
  };
}
