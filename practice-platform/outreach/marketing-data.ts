// Merge fields, which messages replace by values, with their earlier revisions, and messages to the owner's team.
import { randomUUID } from 'node:crypto';
import { asText, Refusal, timeAt, timeNow, type Call, type Reply, type Routes } from '../server/routes.ts';
import { emptyMarketingData, type Definition, type MarketingData, type State } from './data-records.ts';
import { contactWith } from './contact-store.ts';
import { SECOND, type Audience, type Contact } from './records.ts';

export function readyMarketingData(): MarketingData {
  const state: State = {
    definitions: [
      { key: 'workshop_link', label: 'Workshop link', scope: 'global', type: 'url' },
      { key: 'workshop_at', label: 'Next workshop', scope: 'global', type: 'datetime' },
      { key: 'favorite', label: 'Favorite bread', scope: 'contact', type: 'text', default: 'sourdough' },
    ],
    values: { workshop_link: 'https://bakery.example/workshop', workshop_at: '2027-02-07T18:00:00+02:00' },
  };
  const data = emptyMarketingData();
  keep(data, state);
  return data;
}

function keep(data: MarketingData, state: State) {
  Object.assign(data, structuredClone(state), { revision: data.revision + 1 });
  data.history.unshift({ revision: data.revision, created_at: timeNow(), state: structuredClone(state) });
}

const answerOf = ({ definitions, values, revision }: MarketingData) => ({ definitions, values, revision });

function checkRevision(data: MarketingData, expected: unknown) {
  if (expected !== data.revision)
    throw new Refusal(409, 'Somebody else has changed these fields. Read them again first.');
}

function checkKeys(definitions: Definition[]) {
  const keys = definitions.map(({ key }) => key);
  const wrong = keys.find((key) => !/^[a-z][a-z0-9_]*$/.test(key));
  if (wrong !== undefined) throw new Refusal(422, 'A key is made of small letters, digits and underscores');
  if (new Set(keys).size < keys.length) throw new Refusal(422, 'Two fields have the same key');
}

/** Fills in the merge fields of a text. If a contact has no value for a field, the field's default is used. */
function rendered({ definitions, values }: MarketingData, text: string, contact?: Contact) {
  return text.replace(/\{\{(global|contact)\.([a-z0-9_]+)\}\}/g, (mark, scope: string, key: string) => {
    const one = definitions.find((known) => known.key === key && known.scope === scope);
    if (!one) return mark;
    return String((scope === 'global' ? values[key] : (contact?.fields[key] ?? one.default)) ?? '');
  });
}

type Answer = (audience: Audience, call: Call) => unknown;
type Handler = (call: Call) => Promise<Reply>;

interface Given {
  read(answer: Answer): Handler;
  write(operation: string, change: Answer): Handler;
  /** Records a mail to the owner. Nothing is really sent. */
  notify(call: Call, text: string): void;
}

const BASE = '/api/audience/data';

export function marketingDataRoutes({ read, write, notify }: Given): Routes {
  return {
    [`GET ${BASE}`]: read(({ data }) => answerOf(data)),
    [`PUT ${BASE}`]: write('data.save', ({ data }, { body }) => {
      checkRevision(data, body.expected_revision);
      const state = {
        definitions: body.definitions as Definition[],
        values: Object(body.values) as State['values'],
      };
      checkKeys(state.definitions);
      keep(data, state);
      return answerOf(data);
    }),
    [`GET ${BASE}/history`]: read(({ data }) => ({
      revisions: data.history.map(({ revision, created_at }) => ({ revision, created_at })),
    })),
    [`POST ${BASE}/restore`]: write('data.restore', ({ data }, { body }) => {
      checkRevision(data, body.expected_revision);
      const wanted = data.history.find(({ revision }) => revision === body.revision);
      if (!wanted) throw new Refusal(404, 'This revision is gone');
      keep(data, wanted.state);
      return answerOf(data);
    }),
    [`PUT ${BASE}/contacts/{contact}`]: write('data.contact', (audience, { ids, body }) => {
      const contact = contactWith(audience, ids.contact);
      if (contact.updated_at !== body.expected_updated_at)
        throw new Refusal(409, 'This contact has changed. Find it again first.');
      Object.assign(contact.fields, Object(body.values));
      contact.updated_at = timeNow();
    }),
    [`POST ${BASE}/preview`]: read((audience, { body }) => {
      const contact = audience.contacts.get(asText(body.contact_id));
      const { message } = Object(body.payload) as Record<string, unknown>;
      return { rendered: { message: rendered(audience.data, asText(message), contact) } };
    }),
    [`POST ${BASE}/notifications`]: write('data.notify', (audience, call) => {
      const { request_id, message, source_contact_id, send_at } = call.body;
      const { notices } = audience.data;
      const { channel, subject, body } = Object(message) as Record<string, unknown>;
      const isMail = channel !== 'whatsapp_template';
      if (isMail && (!asText(subject) || !asText(body)))
        throw new Refusal(422, 'A subject and a message are required');
      const known = notices.get(asText(request_id));
      if (known) return noticeOf(known);
      const at = send_at ? Date.parse(asText(send_at)) : Date.now();
      const notice = { id: `notice-${randomUUID().slice(0, 8)}`, at };
      notices.set(asText(request_id), notice);
      if (isMail) {
        const contact = audience.contacts.get(asText(source_contact_id));
        notify(call, rendered(audience.data, `${asText(subject)}\n${asText(body)}`, contact));
      }
      return noticeOf(notice);
    }),
    [`GET ${BASE}/notifications/{notice}`]: read(({ data }, { ids }) => {
      const notice = [...data.notices.values()].find(({ id }) => id === ids.notice);
      if (!notice) throw new Refusal(404, 'Notification not found');
      return noticeOf(notice);
    }),
  };
}

const noticeOf = ({ id, at }: { id: string; at: number }) => ({
  id,
  status: Date.now() < at + 2 * SECOND ? 'queued' : 'delivered',
  send_at: timeAt(at),
});
