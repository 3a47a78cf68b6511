// Lets the code that captures another application (`switching/`) control the application's page by a DevTools session,
// and load addresses with the page's cookies.
import { unheard, type Connection, type Session } from './browser/pipe.ts';
import type { Inspector } from './types.ts';

export async function inspect(connection: Connection, targetId: string): Promise<Inspector> {
  const session = await connection.attach(targetId);
  return {
    send: session.send.bind(session),
    on: (listener) => session.onAny(listener),
    onEnd: (listener) => session.on('Inspector.detached', listener),
    end: async () => unheard(connection.browser.send('Target.detachFromTarget', { sessionId: session.id })),
  };
}

export async function fetchWithCookies(
  page: Session,
  address: string,
  { signal }: { signal?: AbortSignal } = {},
): Promise<Response> {
  const [{ cookies }, agent] = await Promise.all([
    page.send('Network.getCookies', { urls: [address] }),
    page.look('navigator.userAgent'),
  ]);
  const cookie = cookies.map(({ name, value }) => `${name}=${value}`).join('; ');
  const headers = { 'user-agent': String(agent), ...(cookie && { cookie }) };
  return fetch(address, { headers, redirect: 'error', signal });
}
