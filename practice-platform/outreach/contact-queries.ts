// Contacts that match a search, a list or a filter, and how many messages each contact got, opened, answered and so on.
import { DAY_MS } from '../../app/src/shared/durations.ts';
import { asText, timeAt } from '../server/routes.ts';
import { type Audience, type Contact, type ContactEvent, type EventKind } from './records.ts';

const counted: EventKind[] = ['sent', 'delivered', 'replies', 'opened', 'clicked', 'read', 'failed'];

export const eventsOf = ({ events }: Audience, id: string): ContactEvent[] => events.get(id) ?? [];

/** A contact with the number and latest time of each kind of event. */
export function contactRow(audience: Audience, contact: Contact) {
  const { emailBlocks: _, tags, fields, ...own } = contact;
  const row: Record<string, unknown> = { ...own, fields: { ...fields, ...(tags.length && { tags }) } };
  for (const kind of counted) row[`${kind}_count`] = 0;
  for (const { kind, at } of eventsOf(audience, contact.id)) {
    if (!counted.includes(kind)) continue;
    row[`${kind}_count`] = Number(row[`${kind}_count`]) + 1;
    const time = timeAt(at);
    if (time > asText(row[`last_${kind}`])) row[`last_${kind}`] = time;
  }
  const lists = audience.lists.filter(({ members }) => members.has(contact.id));
  return { ...row, lists_count: lists.length, list_names: lists.map(({ name }) => name) };
}

export const contains = ({ full_name, email, phone }: Contact, search: string) =>
  `${full_name}\n${email}\n${phone}`.toLowerCase().includes(search.trim().toLowerCase());

const fieldOf: Record<string, string> = {
  name: 'full_name',
  created: 'created_at',
  updated: 'updated_at',
  lists: 'lists_count',
};

export function sorted<Row extends object>(rows: Row[], key: string, direction: string): Row[] {
  const way = direction === 'desc' ? -1 : 1;
  const name = fieldOf[key] ?? key;
  const valueOf = (row: Row) =>
    (row as Record<string, unknown>)[name] ?? (row as Record<string, unknown>)[`${name}_count`] ?? '';
  return rows
    .map((row) => ({ row, value: valueOf(row) }))
    .sort(({ value: one }, { value: other }) => {
      if (one === '' || other === '') return Number(one === '') - Number(other === '');
      if (typeof one === 'number' && typeof other === 'number') return way * (one - other);
      return way * (String(one) < String(other) ? -1 : String(one) > String(other) ? 1 : 0);
    })
    .map(({ row }) => row);
}

const texts = (value: unknown) => (Array.isArray(value) ? value.map(String) : []);

/** Whether somebody can get messages on this channel: they have an address for it and haven't opted out. */
function mayGet({ email, phone, consent, emailBlocks }: Contact, channel: string): boolean {
  if (channel === 'email') return !!email && !emailBlocks?.length;
  return !!phone && !(channel === 'sms' ? consent.sms_opt_out : consent.whatsapp_opt_out);
}

/** Like `mayGet`, but the contact must also be active. */
export const reaches = (contact: Contact, channel: string) =>
  contact.status === 'active' && mayGet(contact, channel);

/** Contacts that fulfil every condition. */
export function matching(audience: Audience, given: unknown): Contact[] {
  const filters = Object(given) as Record<string, unknown>;
  const [any, all, none] = [filters.tags_any, filters.tags_all, filters.tags_none].map(texts);
  const lists = texts(filters.list_ids).map((id) => audience.lists.find((list) => list.id === id));
  const numeric = Array.isArray(filters.field_numeric) ? filters.field_numeric.map(Object) : [];
  return [...audience.contacts.values()].filter(
    (contact) =>
      (!filters.status || filters.status === 'any' || contact.status === filters.status) &&
      (!filters.channel || mayGet(contact, asText(filters.channel))) &&
      (!lists.length || lists.some((list) => list?.members.has(contact.id))) &&
      (!any!.length || any!.some((tag) => contact.tags.includes(tag))) &&
      all!.every((tag) => contact.tags.includes(tag)) &&
      !none!.some((tag) => contact.tags.includes(tag)) &&
      contains(contact, asText(filters.search)) &&
      numeric.every(({ field, min, max }) => {
        const value = contact.fields[field];
        if (value === undefined || value === '' || !Number.isFinite(Number(value))) return false;
        return (
          (min === undefined || Number(value) >= Number(min)) &&
          (max === undefined || Number(value) <= Number(max))
        );
      }) &&
      (!filters.engagement || wasActive(eventsOf(audience, contact.id), Object(filters.engagement))),
  );
}

const eventKinds: Record<string, EventKind> = {
  click: 'clicked',
  open: 'opened',
  delivered: 'delivered',
  read: 'read',
};

/** Whether a contact's events meet a condition such as "opened at least two messages". Each message counts once. */
function wasActive(events: ContactEvent[], condition: Record<string, unknown>) {
  const from = condition.start ? Date.parse(`${condition.start}T00:00Z`) : -Infinity;
  const to = condition.end ? Date.parse(`${condition.end}T00:00Z`) + DAY_MS : Infinity;
  const messages = new Set(
    events
      .filter(
        ({ kind, at, channel, suspected }) =>
          kind === eventKinds[asText(condition.event)] &&
          at >= from &&
          at < to &&
          (!condition.channel || channel === condition.channel) &&
          !(suspected && condition.exclude_suspected !== false),
      )
      .map(({ message }) => message),
  );
  const least = condition.min_messages === undefined ? 1 : Number(condition.min_messages ?? 0);
  return messages.size >= least && messages.size <= Number(condition.max_messages ?? Infinity);
}

/** The requested part of a list. */
export const page = <Row>(rows: Row[], query: URLSearchParams) => {
  const offset = Number(query.get('offset'));
  return rows.slice(offset, offset + (Number(query.get('limit')) || 50));
};
