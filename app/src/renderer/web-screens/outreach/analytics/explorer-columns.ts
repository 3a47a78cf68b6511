// The six detailed reports: their filters, their columns, and how values are written.
import { serverDate } from '../../../shared/platform-time.ts';
import { asText } from '../../../screens/host/index.ts';
import { formatDay } from '../../kit/times.ts';
import { dateFormatter, numberFormatter } from '../../runtime/formatters.ts';
import type { Speech } from '../../runtime/index.ts';
import { sourceWord } from '../words.ts';
import type { Period } from './report-period.ts';

export const EXPLORER_COLUMNS = {
  events: [
    ...(['occurred_at', 'event_type', 'campaign', 'channel', 'source', 'namespace', 'url'] as const),
    ...(['contact_id', 'automation', 'ip_address', 'user_agent'] as const),
  ],
  links: [
    ...(['url', 'channel', 'observations', 'unique_messages', 'unique_contacts'] as const),
    ...(['suspected_automated', 'first_at', 'last_at'] as const),
  ],
  flows: [
    ...(['name', 'runs', 'contacts', 'completed', 'failed', 'active', 'paused', 'stopped'] as const),
    ...(['converted_runs', 'conversion_rate'] as const),
  ],
  goals: ['name', 'goal', 'runs', 'converted_runs', 'conversion_rate', 'contacts', 'observations'],
  growth: ['day', 'source_type', 'contacts', 'active', 'unsubscribed', 'suppressed'],
  conversions: [
    ...(['occurred_at', 'kind', 'reference', 'amount', 'currency', 'campaign'] as const),
    ...(['namespace', 'contact_id', 'received_at'] as const),
  ],
} as const;

export type ExplorerView = keyof typeof EXPLORER_COLUMNS;

export const HIDDEN_AT_FIRST = ['ip_address', 'user_agent', 'contact_id'];

export const NO_FILTERS = {
  ...{ channel: '', campaign_id: '', workflow_id: '', event_type: '', automation: 'all' },
  ...{ url: '', evidence_source: '', namespace: '' },
};

export interface ExplorerQuery {
  view: ExplorerView;
  period: Period;
  page: number;
  filters: typeof NO_FILTERS;
}

/** Labels of columns and totals, by key. */
export const explorerLabels = (say: Speech['say']): Record<string, string> => ({
  source: say('Evidence source'),
  namespace: say('Source system'),
  reference: say('Reference'),
  kind: say('Kind'),
  amount: say('Reported amount'),
  currency: say('Currency'),
  received_at: say('Received at'),
  observations: say('Recorded events'),
  unique_messages: say('Unique messages'),
  unique_contacts: say('Unique contacts'),
  suspected_automated: say('Suspected automated'),
  contacts: say('Contacts'),
  runs: say('Runs'),
  completed: say('Completed'),
  failed: say('Failed'),
  active: say('Active'),
  paused: say('Paused'),
  stopped: say('Stopped'),
  unsubscribed: say('Currently unsubscribed'),
  suppressed: say('Currently suppressed'),
  day: say('Day'),
  source_type: say('Current source'),
  goal: say('Goal'),
  name: say('Flow'),
  first_at: say('First event'),
  last_at: say('Last event'),
  occurred_at: say('Occurred at'),
  channel: say('Channel'),
  campaign: say('Campaign'),
  event_type: say('Event'),
  contact_id: say('Contact ID'),
  url: say('Destination URL'),
  ip_address: say('Recorded IP'),
  user_agent: say('User agent'),
  automation: say('Event quality'),
  converted_runs: say('Runs reaching a goal'),
  conversion_rate: say('Goal rate'),
});

/** Event types by which a report can be filtered, in the order of the chooser. */
export const eventTypes = (say: Speech['say']): Record<string, string> => ({
  open: say('Email open'),
  click: say('Click'),
  sent: say('Sent'),
  delivery: say('Delivered'),
  delivered: say('Delivered'),
  read: say('Read'),
  bounce: say('Bounce'),
  complaint: say('Complaint'),
  blocked: say('Blocked'),
  reject: say('Rejected'),
  failed: say('Failed'),
  unsubscribe: say('Unsubscribe'),
  deferred: say('Deferred'),
  dropped: say('Dropped'),
});

/** Drops trailing zeros, without rounding: 12.500 becomes 12.5, and 3.000 becomes 3. */
export const trimDecimal = (text: string) =>
  text.includes('.') ? text.replace(/0+$/, '').replace(/\.$/, '') : text;

export function formatExplorerValue(key: string, value: unknown, { say, lang }: Speech): string {
  if (value === null || value === undefined || value === '') return '—';
  const text = asText(value);
  switch (key) {
    case 'conversion_rate':
      return numberFormatter(lang, { style: 'percent', maximumFractionDigits: 1 }).format(Number(value));
    case 'amount':
      return trimDecimal(text);
    case 'day':
      return formatDay(text, lang);
    case 'channel':
      return text === 'email' ? say('Email') : text === 'sms' ? say('SMS') : say('WhatsApp');
    case 'event_type':
      return eventTypes(say)[text] ?? text;
    case 'kind':
      return { purchase: say('Purchase'), refund: say('Refund'), lead: say('Lead') }[text] ?? text;
    case 'source':
      return text === 'external_provider_report' ? say('External provider report') : say('Platform record');
    case 'source_type':
      return sourceWord(text, say) ?? text;
    case 'automation':
      return text === 'suspected' ? say('Suspected automated') : say('Unknown');
  }
  if (typeof value === 'number') return numberFormatter(lang).format(value);
  const date = key.endsWith('_at') ? serverDate(text) : undefined;
  if (!date || Number.isNaN(date.getTime())) return text;
  return dateFormatter(lang, { dateStyle: 'medium', timeStyle: 'short', timeZone: 'UTC' }).format(date);
}
