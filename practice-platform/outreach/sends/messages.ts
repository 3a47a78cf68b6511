// All sent messages, put together from their events. The counts of campaigns and reports are computed here.
import type { Audience, EventKind } from '../records.ts';

const METRICS = ['messages', 'sent', 'delivered', 'read', 'failed', 'opened', 'clicked'] as const;
type Outcome = Exclude<(typeof METRICS)[number], 'messages'>;

export interface SentMessage {
  id: string;
  contact: string;
  campaign_id: string;
  channel: string;
  /** When the message was created. */
  at: number;
  outcomes: Partial<Record<Outcome, number>>;
  code: string;
  error: string;
}

const isOutcome = (kind: EventKind): kind is Outcome => (METRICS as readonly string[]).includes(kind);

export function allMessages({ events }: Audience): SentMessage[] {
  const messages = new Map<string, SentMessage>();
  const now = Date.now();
  for (const [contact, own] of events)
    for (const { kind, at, message: id, campaign_id = '', channel = '', code = '', error = '' } of own) {
      if (!id || !isOutcome(kind) || at > now) continue;
      const message = messages.get(id) ?? {
        ...{ id, contact, campaign_id, channel, at, code: '', error: '' },
        outcomes: {},
      };
      message.outcomes[kind] ??= at;
      message.at = Math.min(message.at, at);
      if (kind === 'failed') Object.assign(message, { code, error });
      messages.set(id, message);
    }
  return [...messages.values()];
}

export function countsOf(messages: SentMessage[]): Record<(typeof METRICS)[number], number> {
  const counts = {
    messages: messages.length,
    sent: 0,
    delivered: 0,
    read: 0,
    failed: 0,
    opened: 0,
    clicked: 0,
  };
  for (const { outcomes } of messages) for (const kind of Object.keys(outcomes) as Outcome[]) counts[kind]++;
  return counts;
}

export function groupedBy<Row>(rows: Row[], key: (row: Row) => string): Map<string, Row[]> {
  const groups = new Map<string, Row[]>();
  for (const row of rows) {
    const own = groups.get(key(row));
    if (own) own.push(row);
    else groups.set(key(row), [row]);
  }
  return groups;
}
