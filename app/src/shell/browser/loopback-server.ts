// A local server for the app's origins, whose names end in ".localhost". The browser maps these names to the server's
// port. Requests need a secret cookie of this launch, so that other programs and sites have no access.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import { themeKey } from '../../shared/own-origin.ts';
import type { Stop } from '../types.ts';

type AnswerRequest = (request: Request) => Response | Promise<Response>;

export interface LoopbackServer {
  port: Promise<number>;
  launchCookie: { name: string; value: string };
  /** Answers the requests to an origin. With `open` they need no cookie: only for public files. */
  serve(origin: string, answer: AnswerRequest, options?: { open?: boolean }): Stop;
  close(): void;
}

/**
 * The path of an empty page on every origin. It needs no cookie. Views for the app's own pages start with it: from
 * `about:blank`, the browser would have to change the view's process, which is slow.
 */
export const emptyPagePath = '/.empty';

export function startLoopbackServer(): LoopbackServer {
  const launchCookie = { name: 'qv_launch', value: randomBytes(24).toString('hex') };
  const origins = new Map<string, { answer: AnswerRequest; open: boolean }>();

  const server = createServer((request, response) => {
    if (request.url === emptyPagePath) return answerEmpty(response);
    // refuses requests that name the server by its IP address, or by a foreign name that leads to this computer
    const origin = origins.get(request.headers.host ?? '');
    if (!origin || !(origin.open || knows(request, launchCookie))) return refuse(response, 403);
    passOn(request, response, origin.answer).catch((error: unknown) => {
      console.error(`${request.method} ${request.url}:`, error);
      refuse(response, 500);
    });
  });
  const port = new Promise<number>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port));
  });

  return {
    port,
    launchCookie,
    serve(origin, answer, { open = false } = {}) {
      const { host } = new URL(origin);
      origins.set(host, { answer, open });
      return () => void origins.delete(host);
    },
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

function knows(request: IncomingMessage, { name, value }: { name: string; value: string }) {
  const given = new RegExp(`(?:^|; )${name}=([0-9a-f]+)`).exec(request.headers.cookie ?? '')?.[1] ?? '';
  return given.length === value.length && timingSafeEqual(Buffer.from(given), Buffer.from(value));
}

/** Gives the empty page the theme's colour, since it is visible until the real page is drawn. */
const wearTheme = `const theme = localStorage['${themeKey}'] ?? 'dark';
document.documentElement.style.colorScheme = theme === 'system' ? 'light dark' : theme;`;
const ownScript = `'sha256-${createHash('sha256').update(wearTheme).digest('base64')}'`;

function answerEmpty(response: ServerResponse) {
  response.writeHead(200, {
    'content-type': 'text/html',
    'cache-control': 'no-store',
    'content-security-policy': `default-src 'none'; script-src ${ownScript}; img-src data:; frame-ancestors 'none'`,
  });
  response.end(`<!doctype html><link rel="icon" href="data:," /><script>${wearTheme}</script>`);
}

function refuse(response: ServerResponse, status: number) {
  if (response.headersSent) return void response.destroy();
  response.writeHead(status, { 'content-type': 'text/plain' });
  response.end(`${status}`);
}

async function passOn(incoming: IncomingMessage, outgoing: ServerResponse, answer: AnswerRequest) {
  const hasBody = incoming.method !== 'GET' && incoming.method !== 'HEAD';
  const left = new AbortController();
  outgoing.once('close', () => outgoing.writableFinished || left.abort());
  const request = new Request(`http://${incoming.headers.host}${incoming.url}`, {
    method: incoming.method,
    signal: left.signal,
    headers: incoming.headers as Record<string, string>,
    ...(hasBody && { body: Readable.toWeb(incoming) as BodyInit, duplex: 'half' }),
  });
  const { status, statusText, headers, body } = await answer(request);
  outgoing.writeHead(status, statusText || undefined, Object.fromEntries(headers));
  if (!body) return void outgoing.end();
  // sends the headers at once, since the first event may take long
  if (headers.get('content-type')?.startsWith('text/event-stream')) outgoing.flushHeaders();
  // a page that is closed during the answer is no failure
  await pipeline(Readable.fromWeb(body as ReadableStream), outgoing).catch(() => outgoing.destroy());
}
