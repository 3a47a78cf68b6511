// Reports to the platform that a request got no usable answer, so that a lost save still shows in the platform's
// activity log. Each report waits in the window's session storage until the platform has taken it.
import { DAY_MS } from '../../../shared/durations.ts';

export interface AudienceClientEvent {
  area: 'connections' | 'event_connections' | 'email_provider' | 'audience';
  phase: 'network' | 'invalid_response' | 'aborted';
  method: string;
  client_request_id: string;
}

interface Waiting {
  at: number;
  body: AudienceClientEvent;
}

const MOST = 40;
const KEPT_MS = DAY_MS;
const keyOf = (owner: string) => `qv-marketing-diagnostics-v1:${owner}`;

export function clientEventArea(path: string): AudienceClientEvent['area'] {
  if (path.startsWith('/api/connections')) return 'connections';
  if (path.startsWith('/api/event-connections')) return 'event_connections';
  return path.includes('/email-provider') ? 'email_provider' : 'audience';
}

export function readClientEventQueue(owner: string): Waiting[] {
  try {
    const stored = owner && (JSON.parse(sessionStorage.getItem(keyOf(owner)) ?? '[]') as Waiting[]);
    if (!Array.isArray(stored)) return [];
    return stored.filter(({ at, body }) => body?.client_request_id && at > Date.now() - KEPT_MS).slice(-MOST);
  } catch {
    return [];
  }
}

function writeClientEventQueue(owner: string, waiting: Waiting[]) {
  try {
    sessionStorage.setItem(keyOf(owner), JSON.stringify(waiting.slice(-MOST)));
  } catch {
    // if the storage is full, the report is lost, but the owner's request must not fail
  }
}

export const queueClientEvent = (owner: string, body: AudienceClientEvent) =>
  writeClientEventQueue(owner, [...readClientEventQueue(owner), { at: Date.now(), body }]);

const flushing = new Set<string>();

/** Sends the waiting reports, oldest first, and stops at the first that the platform doesn't take. */
export async function flushClientEvents(
  owner: string,
  post: (event: AudienceClientEvent) => Promise<boolean>,
) {
  if (!owner || flushing.has(owner)) return;
  flushing.add(owner);
  try {
    for (const { body } of readClientEventQueue(owner)) {
      if (!(await post(body))) break;
      const isOther = (one: Waiting) => one.body.client_request_id !== body.client_request_id;
      writeClientEventQueue(owner, readClientEventQueue(owner).filter(isOther));
    }
  } catch {
    // no answer: the remaining reports wait for the next flush
  } finally {
    flushing.delete(owner);
  }
}
