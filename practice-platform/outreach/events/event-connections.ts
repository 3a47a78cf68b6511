// Other systems send events to the address of a connection. The connection defines what each event leads to.
import { createHash, randomUUID, timingSafeEqual } from 'node:crypto';
import { asText, Refusal, timeNow, type Call, type Reply, type Routes } from '../../server/routes.ts';
import { addToList, found, joinContact } from '../contact-store.ts';
import { startRun } from '../journeys/routes.ts';
import { addEvent, type Audience, type Contact, type EventKind } from '../records.ts';
import type { Config, EventConnection, ReceivedEvent } from './records.ts';

const digestOf = (secret: string) => createHash('sha256').update(secret).digest('hex');
const newSecret = () => `evt_${randomUUID().replaceAll('-', '')}`;
const rowOf = ({ digest: _, events: __, ...connection }: EventConnection) => connection;

const at = (payload: unknown, path: unknown) =>
  asText(path)
    .split('.')
    .reduce<unknown>((value, part) => (Object(value) as Record<string, unknown>)[part], payload);
const textAt = (payload: unknown, path: unknown) => {
  const value = path ? at(payload, path) : '';
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
};

export const readyConnections = (): EventConnection[] => [
  {
    ...{
      id: 'connection-shop',
      name: 'Online shop',
      status: 'active',
      revision: 3,
      digest: digestOf(newSecret()),
    },
    config: {
      ...{ event_key_paths: ['event_id'], conditions: [] },
      steps: [
        {
          id: 'contact',
          action: 'audience.contact.upsert',
          args: { list_ids: ['list-1'], fields: { email: 'email' } },
        },
      ],
    },
    events: [
      {
        ...{ id: 'event-failed', status: 'failed', created_at: timeNow(), key: 'order-1041' },
        error: 'The list was being changed. Try again.',
        results: [{ step: 'contact', status: 'failed' }],
        payload: { event_id: 'order-1041', email: 'lena@customers.example' },
      },
    ],
  },
];

type Answer = (audience: Audience, call: Call) => unknown;
type Handler = (call: Call) => Promise<Reply>;

interface Given {
  read(answer: Answer): Handler;
  write(operation: string, change: Answer): Handler;
  /** Audiences of all owners, because an event names only its connection. */
  audiences(): Iterable<Audience>;
}

const BASE = '/api/event-connections';

export function eventConnectionRoutes({ read, write, audiences }: Given): Routes {
  return {
    [`GET ${BASE}`]: read(({ connections }) => ({ connections: connections.map(rowOf) })),
    [`POST ${BASE}`]: write('event_connections.create', ({ connections }, { body }) => {
      const secret = newSecret();
      if (!asText(body.name).trim()) throw new Refusal(422, 'A name is required');
      const connection: EventConnection = {
        ...{ id: `connection-${randomUUID()}`, name: asText(body.name), status: 'draft', revision: 1 },
        ...{ config: readConfig(body.config), digest: digestOf(secret), events: [] },
      };
      connections.push(connection);
      return { connection: rowOf(connection), secret };
    }),
    [`PATCH ${BASE}/{connection}`]: write('event_connections.change', ({ connections }, { ids, body }) => {
      const connection = found(connections, ids.connection);
      if (body.revision !== connection.revision)
        throw new Refusal(409, 'This connection has changed. Open it again first.');
      const secret = body.rotate ? newSecret() : undefined;
      if (secret) connection.digest = digestOf(secret);
      if (body.config) connection.config = readConfig(body.config);
      if (body.status) connection.status = body.status === 'active' ? 'active' : 'paused';
      connection.revision++;
      return { connection: rowOf(connection), secret };
    }),
    [`GET ${BASE}/{connection}/events`]: read(({ connections }, { ids }) => ({
      events: found(connections, ids.connection).events.map(({ key: _, payload: __, ...event }) => event),
    })),
    [`POST ${BASE}/{connection}/preview`]: read(({ connections }, { ids, body }) => {
      const { config } = found(connections, ids.connection);
      return {
        event_key: keyOf(config, body),
        matches: matches(config, body),
        steps: config.steps.map(({ id, action, args }) => ({
          ...{ id, action },
          fields: Object.fromEntries(
            Object.entries(Object(args.fields) as object).map(([key, path]) => [key, textAt(body, path)]),
          ),
        })),
      };
    }),
    [`POST ${BASE}/events/{event}/retry`]: write('event_connections.retry', (audience, { ids }) => {
      for (const connection of audience.connections)
        for (const event of connection.events)
          if (event.id === ids.event) return carryOut(audience, connection, event);
      throw new Refusal(404, 'Event not found');
    }),
    [`POST ${BASE}/receive/{connection}`]: ({ ids, body, headers }) => {
      for (const audience of audiences()) {
        const connection = audience.connections.find(({ id }) => id === ids.connection);
        if (connection) return receive(audience, connection, body, headers.authorization);
      }
      throw new Refusal(404, 'Unknown connection');
    },
  };
}

function readConfig(value: unknown): Config {
  const { event_key_paths, conditions, steps } = Object(value) as Partial<Config>;
  if (!Array.isArray(event_key_paths) || !event_key_paths.length)
    throw new Refusal(422, 'Name the field that identifies an event');
  if (!Array.isArray(steps) || !steps.length) throw new Refusal(422, 'A plan needs at least one step');
  return { event_key_paths, conditions: Array.isArray(conditions) ? conditions : [], steps };
}

const keyOf = ({ event_key_paths }: Config, payload: unknown) =>
  event_key_paths.map((path) => textAt(payload, path)).join('\n');
const matches = ({ conditions }: Config, payload: unknown) =>
  conditions.every(({ path, equals }) => at(payload, path) === equals);

function receive(
  audience: Audience,
  connection: EventConnection,
  body: Call['body'],
  authorization = '',
): Reply {
  const { _connection_secret: inBody, ...payload } = body;
  const given = digestOf(/^Bearer (.+)$/i.exec(authorization)?.[1] ?? asText(inBody));
  if (!timingSafeEqual(Buffer.from(given), Buffer.from(connection.digest)))
    throw new Refusal(401, 'The connection secret is wrong');
  if (connection.status !== 'active') throw new Refusal(409, 'This connection isn’t active');
  const key = keyOf(connection.config, payload);
  if (!key.trim()) throw new Refusal(422, 'The event has no identity');
  const known = connection.events.find((event) => event.key === key);
  if (known) return { status: 200, body: { id: known.id, duplicate: true } };
  const event: ReceivedEvent = {
    ...{ id: `event-${randomUUID()}`, status: 'queued', created_at: timeNow(), error: '', results: [] },
    ...{ key, payload },
  };
  connection.events.unshift(event);
  carryOut(audience, connection, event);
  return { status: 202, body: { id: event.id } };
}

const KINDS: Record<string, EventKind> = {
  open: 'opened',
  click: 'clicked',
  bounce: 'failed',
  complaint: 'failed',
};

function carryOut(audience: Audience, { config, name }: EventConnection, event: ReceivedEvent) {
  const { payload } = event;
  if (!matches(config, payload)) return void (event.status = 'ignored');
  let contact: Contact | undefined;
  let isNew = false;
  event.results = config.steps.map(({ id, action, args }) => {
    const fields = Object(args.fields) as Record<string, string>;
    const text = (key: string) => textAt(payload, fields[key]);
    if (action === 'audience.contact.upsert') {
      contact = joinContact(
        audience,
        { full_name: text('full_name'), email: text('email'), phone: text('phone') },
        'app',
      );
      for (const [key, path] of Object.entries(Object(args.custom_fields) as Record<string, string>))
        contact.fields[key] = textAt(payload, path);
      const tags = at(payload, args.tags_path);
      if (Array.isArray(tags)) contact.tags = [...new Set([...contact.tags, ...tags.map(String)])];
      for (const list of (args.list_ids as string[]).map((one) => found(audience.lists, one))) {
        isNew ||= !list.members.has(contact.id);
        addToList(audience, list, contact);
      }
    } else if (contact && action === 'audience.conversion.record')
      addEvent(audience, contact.id, {
        ...{
          kind: 'conversions',
          at: Date.now(),
          title: asText(args.kind),
          namespace: asText(args.namespace),
        },
        ...{ reference: text('reference'), amount: text('amount'), currency: text('currency') },
      });
    else if (contact && action === 'audience.observation.record') {
      const kind = asText((Object(args.event_map) as Record<string, string>)[text('event_type')]);
      addEvent(audience, contact.id, {
        ...{ kind: KINDS[kind] ?? (kind as EventKind), at: Date.now(), title: name },
        ...{ namespace: asText(args.namespace), url: text('url'), reference: text('reference') },
      });
    } else if (contact && isNew && action === 'audience.workflow.enqueue')
      startRun(audience, found(audience.workflows, asText(args.workflow_id)), contact.id);
    else if (contact && isNew && action === 'audience.campaign.enqueue')
      addEvent(audience, contact.id, {
        ...{ kind: 'sent', at: Date.now(), title: name, channel: 'whatsapp_template', status: 'sent' },
        message: event.id,
      });
    return { step: id, status: 'completed' };
  });
  Object.assign(event, { status: 'completed', error: '' });
  return undefined;
}
