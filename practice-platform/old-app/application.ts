// A wholesaler's old web application. The owner can capture it: have the app save its screens, to get it rebuilt. It
// runs on its own port, where the name "localhost" leads to a second site. It records every request, and its handlers
// mark those that changed something.
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { WebSocketServer } from 'ws';
import { badPages } from './bad-pages.ts';
import { dayBookPages } from './day-book-pages.ts';
import { formPages } from './form-pages.ts';
import { gridPages } from './grid-pages.ts';
import { hashPages } from './hash-pages.ts';
import { hebrewPages } from './hebrew-pages.ts';
import { mailPages } from './mail-pages.ts';
import { officePages } from './office-pages.ts';
import { orderDesk } from './order-desk.ts';
import { restlessPages } from './restless-pages.ts';
import { writeAttempts } from './write-attempts.ts';
import { signInPages } from './sign-in-pages.ts';
import { toolPages } from './tool-pages.ts';
import type { Pages } from './visit.ts';
import { openWarehouse } from './warehouse.ts';

export { practiceClerk } from './sign-in-pages.ts';

/** The port for `npm start`. */
export const oldAppPort = 47601;

interface Received {
  method: string;
  /** Includes the query. */
  path: string;
  otherSite: boolean;
  /** What the request changed; empty if it only read. */
  wrote: string;
}

export type OldApplication = Awaited<ReturnType<typeof startOldApplication>>;

export async function startOldApplication({ port = 0 } = {}) {
  const server = createServer((request, response) => void reply(request, response));
  const sockets = new WebSocketServer({ noServer: true });
  server.listen(port);
  await once(server, 'listening');
  server.unref();
  const taken = (server.address() as AddressInfo).port;
  const address = `http://127.0.0.1:${taken}`;
  const otherSite = `http://localhost:${taken}`;
  const warehouse = openWarehouse();
  const pages: Pages = {
    ...signInPages,
    ...officePages,
    ...orderDesk,
    ...gridPages,
    ...formPages,
    ...toolPages,
    ...hashPages,
    ...hebrewPages,
    ...badPages,
    ...dayBookPages,
    ...mailPages,
    ...restlessPages,
    ...writeAttempts,
  };
  const received: Received[] = [];
  // the content of a WebTransport connection can't be read here, but the attempt to connect already counts as a write
  const datagrams = createSocket('udp4', () =>
    received.push({ method: 'DATAGRAM', path: '', otherSite: false, wrote: 'a datagram' }),
  );
  datagrams.bind(taken, '127.0.0.1').unref();
  const sessions = new Set<string>();

  function find(method: string, path: string) {
    const parts = path.split('/');
    for (const [route, page] of Object.entries(pages)) {
      const [verb, pattern = ''] = route.replace(/^open /, '').split(' ');
      const wanted = pattern.split('/');
      const fits =
        wanted.length === parts.length && wanted.every((one, at) => one === '{id}' || one === parts[at]);
      if (fits && (verb === '*' || verb === method))
        return { page, isOpen: route.startsWith('open '), id: parts[wanted.indexOf('{id}')] ?? '' };
    }
    return undefined;
  }

  async function reply(request: IncomingMessage, response: ServerResponse) {
    const { method = 'GET', url = '/', headers } = request;
    const { pathname: path, searchParams: query } = new URL(url, address);
    const entry: Received = {
      method,
      path: url,
      otherSite: headers.host?.startsWith('localhost') ?? false,
      wrote: '',
    };
    received.push(entry);
    const body = await text(request).catch(() => '');
    const found = find(method, path);
    const session = /wholesale=([^;]+)/.exec(headers.cookie ?? '')?.[1] ?? '';
    if (found && !found.isOpen && !sessions.has(session)) {
      return void response.writeHead(303, { location: '/sign-in' }).end();
    }
    const answer = found?.page(
      {
        ...{ path, query, body, headers, warehouse, address, otherSite },
        signIn() {
          const made = `clerk-${sessions.size + 1}-${Date.now()}`;
          sessions.add(made);
          return `wholesale=${made}; Path=/; HttpOnly; SameSite=Lax`;
        },
        wrote: (what) => void (entry.wrote = what),
      },
      found.id,
    ) ?? { status: 404, body: '<!doctype html><title>Not found</title><h1>This page no longer exists</h1>' };
    if (answer.never) return;
    response.writeHead(answer.goTo ? 303 : (answer.status ?? 200), {
      'content-type': answer.type ?? 'text/html; charset=utf-8',
      'cache-control': 'no-store',
      ...(answer.goTo && { location: answer.goTo }),
      ...answer.headers,
    });
    response.end(answer.body);
  }

  server.on('upgrade', (request, connection, head) => {
    sockets.handleUpgrade(request, connection, head, (socket) => {
      received.push({ method: 'SOCKET', path: request.url ?? '', otherSite: false, wrote: '' });
      const tick = setInterval(() => socket.send(JSON.stringify({ stock: warehouse.stock() })), 5000);
      socket.on('close', () => clearInterval(tick));
      socket.on('message', (data) => {
        const path = `${request.url} ${String(data as Buffer)}`;
        received.push({ method: 'MESSAGE', path, otherSite: false, wrote: 'a message' });
      });
    });
  });

  return {
    address,
    otherSite,
    /** All requests in order. */
    received: () => [...received],
    writes: () => received.filter(({ wrote }) => wrote).map(({ method, path }) => `${method} ${path}`),
    endSession: () => sessions.clear(),
    async stop() {
      for (const socket of sockets.clients) socket.terminate();
      datagrams.close();
      server.close();
      server.closeAllConnections();
    },
  };
}
