// Calls to the platform for event connections. If a change got no answer, the list of connections tells whether the
// change was made, but not the secret that the answer would have had.
import { route, type Route } from '../../../../../shared/platform-path.ts';
import { asList, asRecord, asText } from '../../../../screens/host/index.ts';
import { orFound } from '../../../../shared/unanswered.ts';
import type { Requester, RequestOptions } from '../../requests.ts';
import { readConnection, readConnections, readEvent, type EventConnection } from './connection-plan.ts';

const CONNECTIONS = route`/api/event-connections`;

export type ConnectionsApi = ReturnType<typeof connectionsApi>;

export function connectionsApi(request: Requester) {
  const list = async () => readConnections(await request(CONNECTIONS));
  const send = (path: Route, how: RequestOptions, isIt: (one: EventConnection) => boolean) =>
    orFound(
      path,
      async () => {
        const answer = asRecord(await request(path, how));
        return { connection: readConnection(answer.connection), secret: asText(answer.secret) };
      },
      async () => {
        const connection = (await list()).find(isIt);
        return connection && { connection, secret: '' };
      },
    );
  return {
    list,
    /** `before` are the connections known so far: they tell which one is new if no answer came. */
    create: (body: { name: string; config: object }, before: EventConnection[] | undefined) =>
      send(
        CONNECTIONS,
        { method: 'POST', body },
        ({ id, name }) => name === body.name && before?.every((one) => one.id !== id) === true,
      ),
    /** Changes a connection. The platform refuses if the connection has changed since it was read. */
    change: (
      { id, revision }: EventConnection,
      body: { rotate: true } | { config: unknown } | { status: 'active' | 'paused' },
    ) =>
      send(
        route`/api/event-connections/${id}`,
        { method: 'PATCH', body: { revision, ...body } },
        (one) => one.id === id && one.revision !== revision,
      ),
    /** Tells what an event would do, without doing it. */
    preview: ({ id }: EventConnection, event: string) =>
      request(route`/api/event-connections/${id}/preview`, { method: 'ASK', body: event }),
    events: async ({ id }: EventConnection) =>
      asList(asRecord(await request(route`/api/event-connections/${id}/events`)).events).map(readEvent),
    retry: (event: string) =>
      request(route`/api/event-connections/events/${event}/retry?use_current_config=true`, {
        method: 'POST',
      }),
  };
}
