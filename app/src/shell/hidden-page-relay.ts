// Cuts a hidden page off from the network: its proxy leads nowhere, and this process makes the allowed requests.
import type { Protocol } from 'devtools-protocol';
import type { Session } from './browser/pipe.ts';
import type { HiddenPageOptions } from './types.ts';

/** Only these hosts are reached directly. Other names that end in ".localhost" could be servers that forward data. */
const ownHosts = '.zevovozo.localhost';

/** Uses our own server as the proxy, which forwards nothing. With a proxy the browser makes no DNS requests either. */
export const deadEnd = (port: number) => ({
  proxyServer: `127.0.0.1:${port}`,
  proxyBypassList: `<-loopback>;*${ownHosts}`,
});

export const isReachedDirectly = (address: string) => new URL(address).hostname.endsWith(ownHosts);

/** Removes all ways to the network that `answerByRelay` can't control. Runs in every frame before its own scripts. */
export const removeSocketsAndWorkers = `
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
  // `hidden-page-watch.ts` reports this failure like that of any other request
  if (!answer) return session.send('Fetch.failRequest', { requestId, errorReason: 'ConnectionFailed' });
  return session.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: answer.status,
    responsePhrase: 'Relayed', // required by the browser for unusual status codes
    responseHeaders: [...answer.headers]
      .filter(([name]) => !/^(content-(encoding|length)|transfer-encoding)$/.test(name))
      .map(([name, value]) => ({ name, value })),
    body: answer.body.toString('base64'),
  });
}
