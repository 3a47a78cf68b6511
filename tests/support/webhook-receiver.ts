// A small server of the owner's that receives webhooks.
import { createHmac } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';

interface Arrived {
  headers: IncomingHttpHeaders;
  body: string;
  event_type: string;
  isSignedWith(secret: string): boolean;
}

/** Answers with the `statuses` in turn, and with 200 after them. */
export async function startReceiver(statuses: number[] = []) {
  const arrived: Arrived[] = [];
  const server = createServer(async (request, response) => {
    const body = await text(request);
    arrived.push({
      headers: request.headers,
      body,
      event_type: JSON.parse(body).event_type,
      isSignedWith: (secret) =>
        request.headers['x-qve2-signature'] ===
        `sha256=${createHmac('sha256', secret).update(body).digest('hex')}`,
    });
    response.writeHead(statuses.shift() ?? 200, { connection: 'close' }).end();
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const stop = () => server.close().closeAllConnections();
  onTestFinished(stop);
  return { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/hook`, arrived, stop };
}
