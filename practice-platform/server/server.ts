// The HTTP server: finds the route of a request, records all requests, and sends the answers that a test has set.
import { once } from 'node:events';
import { createServer, STATUS_CODES, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import { withinRange } from './byte-range.ts';
import { makeCertificate } from './certificate.ts';
import { withLongerLists, repeatedPath } from './longer-lists.ts';
import { businessOf, matchRoute, Refusal, sessionOf, type Call, type Reply, type Routes } from './routes.ts';
import { withMarkedTexts } from './marked-texts.ts';
import { waitShaken } from './shaken.ts';

interface ReceivedRequest {
  method: string;
  path: string;
  query: Record<string, string>;
  body: unknown;
  /** Whether the request had a session cookie. */
  cookie: boolean;
  /** `X-Business-Id`: undefined when absent, "" when empty. */
  businessId: string | undefined;
  /** Whether the request was sent to `secondAddress`. */
  second: boolean;
  /** Whether the caller is still connected and waiting. */
  open: boolean;
}

export interface PlayedAnswer {
  /** Without status and body the ordinary answer is sent. */
  status?: number;
  body?: unknown;
  headers?: Record<string, string>;
  /** Milliseconds before the answer. */
  delay?: number;
  /** Delays the answer until this has settled. */
  until?: Promise<unknown>;
  /** Never sends an answer. */
  never?: boolean;
  /** Breaks the connection instead of answering. */
  cut?: boolean;
  /** Carries out the request, then breaks the connection, so that the caller doesn't learn the result. */
  lost?: boolean;
  /** Sends the ordinary answer, with this mark after every text that people read. */
  otherwise?: string;
  /** Sends the ordinary answer with lists that are longer by this factor. */
  longer?: number;
  /** How many requests get this answer. If missing, all of them do until the test takes the answer back. */
  times?: number;
}

/** The answer of a web server while the platform behind it is being updated. A test adds a status, such as 404. */
export const webServersPage = {
  headers: { 'content-type': 'text/html' },
  body: '<html><head><title>Not here</title></head><body><center>A web server</center></body></html>',
};

/** Returns the routes that may match a path, in matching order. */
type RoutesFor = (path: string) => Promise<[route: string, reply: Routes[string]][]>;

/** Takes over the connection of a web socket. */
type TakeSocket = (request: IncomingMessage, connection: Duplex, head: Buffer) => void;

/** A connection that isn't a request, but has to break in an outage as well. */
interface Line {
  destroy(): void;
}

/** A request whose answer isn't complete. */
interface Exchange {
  record: ReceivedRequest;
  response: ServerResponse;
  /** Drops the answer in progress, and handles the request again as if it had just arrived. */
  takeAnew(): void;
}

export type Server = Awaited<ReturnType<typeof startServer>>;

export async function startServer(port: number) {
  const server = createServer();
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');

  let received: ReceivedRequest[] = [];
  let unknownRoutes: string[] = [];
  const played = new Set<PlayedAnswer & { route: string }>();
  const outages = new Set<object>();
  const unanswered = new Set<Exchange>();
  let routesFor: RoutesFor = async () => [];
  /** How many milliseconds the platform's clock is ahead of this computer's. */
  let ahead = 0;
  const now = () => Date.now() + ahead;
  const socketPaths = new Map<string, TakeSocket>();
  const lines = new Set<Line>();
  const cutLines = () => lines.forEach((line) => line.destroy());

  /** Remembers a connection that has to break in an outage. Returns a function that forgets it. */
  function holdLine(line: Line) {
    lines.add(line);
    return () => void lines.delete(line);
  }

  function playedFor(method: string, path: string) {
    const answer = [...played].findLast(({ route }) => matchRoute(route, method, path));
    if (answer?.times !== undefined && --answer.times <= 0) played.delete(answer);
    return answer;
  }

  async function ordinaryReply(call: Omit<Call, 'ids'>): Promise<Reply> {
    const { method, path } = call;
    const unknown = unknownRoutes; // a reset may replace the list while the routes are loading
    for (const [route, reply] of await routesFor(path)) {
      const ids = matchRoute(route, method, path);
      if (ids) return reply({ ...call, ids });
    }
    unknown.push(`${method} ${path}`);
    console.warn(`The practice platform has no ${method} ${path}`);
    return { status: 404 };
  }

  function receive(request: IncomingMessage, response: ServerResponse) {
    response.setHeader('date', new Date(now()).toUTCString());
    const { method = '', url = '', headers } = request;
    const path = url.split('?', 1)[0] ?? '';
    const query = new URLSearchParams(url.slice(path.length));
    const record: ReceivedRequest = {
      method,
      path,
      query: Object.fromEntries(query),
      body: undefined,
      cookie: sessionOf(headers) !== undefined,
      businessId: businessOf(headers),
      second: !!headers.host?.startsWith('localhost'),
      open: true,
    };
    const read = buffer(request).then(async (bytes) => {
      record.body = await readBody(bytes, headers['content-type']);
      return bytes;
    });

    async function reply(gone: AbortSignal, isDropped: () => boolean) {
      const bytes = await read;
      if (isDropped()) return;
      const answer = playedFor(method, path);
      if (answer?.delay) await pause(answer.delay, undefined, { ref: false });
      await answer?.until;
      if (answer?.never || isDropped()) return;
      if (answer?.cut) return void response.destroy();
      if (answer && (answer.status ?? answer.body) !== undefined) return send(response, answer);
      const asked = answer?.longer ? repeatedPath(path) : path;
      const call = { method, path: asked, query, headers, bytes, body: Object(record.body), gone };
      const ordinary = await ordinaryReply(call);
      await waitShaken(`${method} ${path}`);
      if (answer?.lost) return void response.destroy();
      let told = answer?.otherwise ? withMarkedTexts(ordinary, answer.otherwise) : ordinary;
      if (answer?.longer) told = withLongerLists(told, answer.longer, call);
      if (!isDropped()) await send(response, withinRange(call, told));
    }

    let attempt: AbortController | undefined;
    function takeAnew() {
      attempt?.abort();
      const own = (attempt = new AbortController());
      const takenIn = received;
      const isDropped = () => received !== takenIn;
      received.push(record);
      reply(own.signal, isDropped).catch((failure: unknown) => isDropped() || sendFailure(response, failure));
    }

    const exchange = { record, response, takeAnew };
    unanswered.add(exchange);
    response.on('close', () => {
      record.open = false;
      unanswered.delete(exchange);
      attempt?.abort();
    });
    takeAnew();
  }

  // During an outage the port stays open, so that no other program can take it. Each connection is broken only when its
  // request has arrived: if it broke earlier, the request would sometimes count as "never sent".
  server.on('request', (request, response) =>
    outages.size ? request.socket.resetAndDestroy() : receive(request, response),
  );
  server.on('upgrade', (request, connection, head) => {
    if (outages.size) return void connection.destroy();
    const take = socketPaths.get(request.url?.split('?', 1)[0] ?? '');
    if (!take) return void connection.destroy();
    connection.on('close', holdLine(connection));
    take(request, connection, head);
  });

  const taken = (server.address() as AddressInfo).port;
  return {
    address: `http://127.0.0.1:${taken}`,
    /** The same server as another site. Browsers ignore ports in cookies, so it needs another host name. */
    secondAddress: `http://localhost:${taken}`,
    /** Starts the same server with https and a new certificate. It stops together with this one. */
    async speakHttps() {
      const { key, cert, keyDigest } = makeCertificate();
      const secure = createSecureServer({ key, cert }, (...call) => server.emit('request', ...call));
      server.once('close', () => secure.close().closeAllConnections());
      await once(secure.listen(0, '127.0.0.1'), 'listening');
      return { address: `https://127.0.0.1:${(secure.address() as AddressInfo).port}`, cert, keyDigest };
    },
    useRoutes(source: RoutesFor) {
      routesFor = source;
    },
    /** Accepts web sockets at this path; without `take` they are refused. */
    takeSockets(path: string, take?: TakeSocket) {
      if (take) socketPaths.set(path, take);
      else socketPaths.delete(path);
    },
    holdLine,
    /** From now on a route such as "GET /api/agents/{agent}" gives this answer. The returned function takes it back. */
    answer(route: string, answer: PlayedAnswer) {
      const own = { ...answer, route };
      played.add(own);
      return () => void played.delete(own);
    },
    /** Breaks all connections (new ones at their first request) for `ms` or until the returned function is called. */
    goAway(ms?: number) {
      const outage = {};
      const comeBack = () => void outages.delete(outage);
      outages.add(outage);
      server.closeAllConnections();
      cutLines();
      if (ms !== undefined) setTimeout(comeBack, ms).unref();
      return comeBack;
    },
    /** The platform's clock, used for deadlines and in answers. */
    now,
    /** Sets how far that clock is ahead of the computer's; a negative value means behind. */
    setClockAhead: (ms: number) => void (ahead = ms),
    playedAnswers: () => [...played],
    takeAnswersBack: () => played.clear(),
    /** All requests received so far, in order, or only those to `route`. */
    requests: (route?: string) =>
      received.filter(({ method, path }) => !route || matchRoute(route, method, path)),
    /** Requests for routes that don't exist here, such as "GET /api/nothing". */
    unknownRoutes: () => [...unknownRoutes],
    /**
     * Forgets all received requests and the answers that tests have set. Requests that still wait for an answer are
     * broken off, but those to the routes `carriedOver` are handled again.
     */
    reset(carriedOver: string[]) {
      received = [];
      unknownRoutes = [];
      played.clear();
      outages.clear();
      ahead = 0;
      cutLines();
      for (const { record, response, takeAnew } of unanswered) {
        const isCarriedOver = carriedOver.some((route) => matchRoute(route, record.method, record.path));
        if (isCarriedOver && !response.headersSent) takeAnew();
        else if (!response.writableEnded) response.destroy();
      }
    },
    async stop() {
      const closed = once(server, 'close');
      server.close();
      server.closeAllConnections();
      cutLines();
      await closed;
    },
  };
}

/** Reads the body of a request. In a form, an uploaded file is a `File` among the fields. */
async function readBody(bytes: Buffer, type = ''): Promise<unknown> {
  if (type.startsWith('multipart/form-data')) {
    const upload = new Response(new Uint8Array(bytes), { headers: { 'content-type': type } });
    return Object.fromEntries(await upload.formData());
  }
  if (type === 'application/octet-stream') return undefined; // pieces of films aren't text, so they aren't recorded
  const raw = bytes.toString();
  if (!raw) return undefined;
  if (type.startsWith('application/x-www-form-urlencoded'))
    return Object.fromEntries(new URLSearchParams(raw));
  try {
    return JSON.parse(raw);
  } catch {
    return raw;
  }
}

function sendFailure(response: ServerResponse, failure: unknown) {
  if (response.destroyed) return;
  if (!(failure instanceof Refusal)) console.error(failure);
  if (response.headersSent) return void response.destroy();
  const { status, detail } =
    failure instanceof Refusal ? failure : new Refusal(500, String(Object(failure).message));
  void send(response, { status, body: { detail } });
}

async function send(response: ServerResponse, reply: Reply) {
  const { status = 200, headers, body, events, pieces, afterwards } = reply;
  if (events) {
    response.writeHead(status, { 'content-type': 'text/event-stream', ...headers }).flushHeaders();
    for await (const event of events) response.write(`data: ${JSON.stringify(event)}\n\n`);
    response.end();
    return;
  }
  if (pieces) {
    response.writeHead(status, headers).flushHeaders();
    for await (const piece of pieces) {
      if (response.destroyed) return;
      await new Promise((written) => response.write(piece, written));
    }
    if (afterwards === 'cut') response.destroy();
    else if (afterwards !== 'stall') response.end();
    return;
  }
  if (body instanceof Uint8Array) {
    response.writeHead(status, { 'content-length': body.length, ...headers }).end(body);
    return;
  }
  const content = body ?? (status < 400 ? {} : { detail: STATUS_CODES[status] });
  const isText = typeof content === 'string';
  response.writeHead(status, { 'content-type': isText ? 'text/plain' : 'application/json', ...headers });
  response.end(isText ? content : JSON.stringify(content));
}
