// A hidden page that is no film changes nothing on any server: it only reads.
import { unheard, type Session } from './browser/pipe.ts';

export const isReading = ({ method }: { method: string }) => /^(?:GET|HEAD)$/.test(method);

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
