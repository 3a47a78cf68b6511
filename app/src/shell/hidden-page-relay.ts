// A hidden page that is cut off from the network. The browser asks us before most of its requests, but not before all:
// so its own way out leads nowhere, and what is allowed is fetched for it.
import type { Protocol } from 'devtools-protocol';
import type { Session } from './browser/pipe.ts';
import type { HiddenPageOptions } from './types.ts';

/** Any other name that ends in ".localhost" leads to some server of this computer, which may pass things on. */
const ownHosts = '.zevovozo.localhost';

/** Our own server, which passes nothing on. Behind a proxy the browser looks no names up either. */
export const deadEnd = (port: number) => ({
  proxyServer: `127.0.0.1:${port}`,
  proxyBypassList: `<-loopback>;*${ownHosts}`,
});

export const isReachedDirectly = (address: string) => new URL(address).hostname.endsWith(ownHosts);

/** Runs in every frame before its first script. */
export const closeSideRoads = `
  for (const name of ['WebSocket', 'WebSocketStream', 'WebTransport', 'RTCPeerConnection', 'webkitRTCPeerConnection', 'Worker', 'SharedWorker'])
    delete globalThis[name];
  delete Navigator.prototype.serviceWorker;`;

export async function answerByRelay(
  session: Session,
  { requestId, request }: Protocol.Fetch.RequestPausedEvent,
  relay: NonNullable<HiddenPageOptions['relay']>,
) {
  const { url, method, headers, postDataEntries } = request;
  const body =
    postDataEntries && Buffer.concat(postDataEntries.map(({ bytes = '' }) => Buffer.from(bytes, 'base64')));
  const answer = await relay(url, { method, headers, body }).catch(() => undefined);
  // the page's watch tells of it, as of any request that failed
  if (!answer) return session.send('Fetch.failRequest', { requestId, errorReason: 'ConnectionFailed' });
  return session.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: answer.status,
    responsePhrase: 'Relayed', // the browser refuses a status without one, unless it knows it
    responseHeaders: [...answer.headers]
      .filter(([name]) => !/^(content-(encoding|length)|transfer-encoding)$/.test(name))
      .map(([name, value]) => ({ name, value })),
    body: answer.body.toString('base64'),
  });
}
