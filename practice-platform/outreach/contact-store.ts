// Stores contacts and lists of contacts: merging contacts by email and phone, adding them to lists, importing and
// listing them.
import { randomUUID } from 'node:crypto';
import { asText, Refusal, timeNow, type Call } from '../server/routes.ts';
import { contactRow, contains, eventsOf, sorted } from './contact-queries.ts';
import { readRows } from './imports.ts';
import { addEvent, type Audience, type Contact, type ContactList } from './records.ts';

export const textsOf = <Key extends string>(body: Record<string, unknown>, ...keys: Key[]) =>
  Object.fromEntries(keys.map((key) => [key, asText(body[key]).trim()])) as Record<Key, string>;

export function found<Row extends { id: string }>(rows: Row[], id = ''): Row {
  const row = rows.find((one) => one.id === id);
  if (!row) throw new Refusal(404, 'Not found');
  return row;
}

export function contactWith({ contacts }: Audience, id = ''): Contact {
  const contact = contacts.get(id);
  if (!contact) throw new Refusal(404, 'Contact not found');
  return contact;
}

export const listRow = ({ members, ...list }: ContactList) => ({ ...list, contacts_count: members.size });

export function addList(audience: Audience, body: Record<string, unknown>, members: Contact[] = []) {
  const { name, description } = textsOf(body, 'name', 'description');
  if (!name) throw new Refusal(422, 'A name is required');
  if (audience.lists.some((list) => list.name.toLowerCase() === name.toLowerCase()))
    throw new Refusal(409, 'A list with this name already exists');
  const list: ContactList = {
    id: `list-${randomUUID()}`,
    name,
    description,
    source_type: 'manual',
    updated_at: timeNow(),
    members: new Set(members.map(({ id }) => id)),
  };
  audience.lists.push(list);
  return list;
}

export function addToList(audience: Audience, list: ContactList, { id }: Contact) {
  if (list.members.has(id)) return;
  list.members.add(id);
  list.updated_at = timeNow();
  addEvent(audience, id, { kind: 'lists', at: Date.now(), title: list.name });
}

/** Adds a contact. If there is one with the same email or phone, only fills in what that one lacks. */
export function joinContact(
  audience: Audience,
  given: Pick<Contact, 'full_name' | 'email' | 'phone'>,
  source_type: string,
) {
  const known = [...audience.contacts.values()].find(
    ({ email, phone }) => (email && email === given.email) || (phone && phone === given.phone),
  );
  if (known) {
    for (const key of ['full_name', 'email', 'phone'] as const) known[key] ||= given[key];
    known.updated_at = timeNow();
    return known;
  }
  const contact: Contact = {
    ...given,
    id: `contact-${randomUUID()}`,
    first_name: given.full_name.split(' ')[0] ?? '',
    status: 'active',
    created_at: timeNow(),
    updated_at: timeNow(),
    source_type,
    locale: '',
    tags: [],
    fields: {},
    consent: {},
  };
  audience.contacts.set(contact.id, contact);
  addEvent(audience, contact.id, { kind: 'joined', at: Date.now(), title: 'Added to your audience' });
  return contact;
}

export function importRows(audience: Audience, list: ContactList, table: string[][], source: string) {
  const rows = readRows(table);
  const before = list.members.size;
  for (const row of rows) if (row) addToList(audience, list, joinContact(audience, row, source));
  const imported = list.members.size - before;
  return { imported, skipped: rows.length - imported };
}

export function listContacts(audience: Audience, { query }: Call) {
  const list = audience.lists.find(({ id }) => id === query.get('list_id'));
  const all = [...audience.contacts.values()].filter(
    (contact) =>
      contains(contact, query.get('search') ?? '') &&
      (!query.get('list_id') || list?.members.has(contact.id)),
  );
  const [offset, limit] = [Number(query.get('offset')), Number(query.get('limit')) || 50];
  const sort = query.get('sort') || 'updated';
  const direction = query.get('direction') || 'desc';
  // computing the counts is expensive, so sort by stored fields before that
  const isWritten = ['name', 'email', 'phone', 'created', 'updated', 'status'].includes(sort);
  const rows = isWritten
    ? sorted(all, sort, direction)
        .slice(offset, offset + limit)
        .map((contact) => contactRow(audience, contact))
    : sorted(
        all.map((contact) => contactRow(audience, contact)),
        sort,
        direction,
      ).slice(offset, offset + limit);
  return { contacts: rows, count: all.length };
}

const messages = ['sent', 'delivered', 'read', 'failed', 'replies'];

export const historyOf = (audience: Audience, id: string, kind: string) =>
  eventsOf(audience, id)
    .filter(
      (event) =>
        kind === 'all' || event.kind === kind || (kind === 'messages' && messages.includes(event.kind)),
    )
    .toSorted((one, other) => other.at - one.at);
