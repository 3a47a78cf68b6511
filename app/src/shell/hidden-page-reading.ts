// A hidden page that is no film changes nothing on any server: it only reads.
import type { Protocol } from 'devtools-protocol';
import { methodOverride } from '../shared/method-override.ts';
import { unheard, type Session } from './browser/pipe.ts';

/** Some servers also take a plain request for a write when its address or a header says so. */
export const isReading = ({ method, url, headers }: Protocol.Network.Request) =>
  /^(?:GET|HEAD)$/.test(method) &&
  !/[?&;]_method=(?:post|put|patch|delete)\b/i.test(url) &&
  !methodOverride(Object.entries(headers));

/** A socket can be written to, so it leads to our own server, which opens none. */
export const withoutSockets = (port: number) => ({
  proxyServer: `127.0.0.1:${port}`,
  proxyBypassList: '<-loopback>;http://*;https://*',
});

/** The browser takes a refused one for a fault of the site, and only its console says so. */
export const socketIn = (message: string) => /^WebSocket connection to '(\S+)' failed/.exec(message)?.[1];

/** For the whole browser: a page's own session doesn't see what shared workers send, nor what leaves as the page ends. */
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
