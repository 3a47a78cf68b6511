// Limits hidden pages, except those for videos, to requests that only read and so change nothing on a server.
import type { Protocol } from 'devtools-protocol';
import { methodOverride } from '../shared/method-override.ts';
import { unheard, type Session } from './browser/pipe.ts';

/** Whether a request only reads. Some servers treat a GET request with certain parameters or headers as a write. */
export const isReading = ({ method, url, headers }: Protocol.Network.Request) =>
  /^(?:GET|HEAD)$/.test(method) &&
  !/[?&;]_method=(?:post|put|patch|delete)\b/i.test(url) &&
  !methodOverride(Object.entries(headers));

/** Network settings that block sockets: the browser sends them to our own server, which accepts none. */
export const withoutSockets = (port: number) => ({
  proxyServer: `127.0.0.1:${port}`,
  proxyBypassList: '<-loopback>;http://*;https://*',
});

/** The address of a blocked socket, from the browser's console message. */
export const socketIn = (message: string) => /^WebSocket connection to '(\S+)' failed/.exec(message)?.[1];

/** Blocks writes for the whole browser: a page's session misses requests of shared workers and of closing pages. */
export async function refuseWrites(browser: Session) {
  browser.on('Fetch.requestPaused', ({ requestId, request }) =>
    unheard(
      isReading(request)
        ? browser.send('Fetch.continueRequest', { requestId })
        : browser.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' }),
    ),
  );
  await browser.send('Fetch.enable', { patterns: [{ urlPattern: 'http*' }] });
}
