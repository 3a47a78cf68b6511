// The sessions of each owner, each with its token. A session ends when the owner signs out on its device. From another
// device, the owner can end one session or several at once. Security events are logged here too.
import { randomUUID } from 'node:crypto';
import { timeIn, timeNow } from '../server/routes.ts';

interface Owner {
  id: string;
}

interface SignIn {
  id: string;
  token: string;
  ownerId: string;
  device: string;
  country: string;
  ip: string;
  last_seen_at: string;
}

export interface SecurityEvent {
  created_at: string;
  event: string;
  result: string;
  country: string;
  ip: string;
}

const THIS_APP = 'Zevovozo Desktop';
const here = { country: 'Israel', ip: '203.0.113.24' };

/** An owner's first token. It stays the same when this platform restarts, so that the app stays signed in. */
const firstToken = (ownerId: string) => `practice-session-${ownerId}`;

const elsewhere = (): SignIn[] =>
  [
    { device: 'Safari on iPhone', country: 'Israel', ip: '198.51.100.7', hours: -5 },
    { device: 'Chrome on Windows', country: 'Cyprus', ip: '192.0.2.61', hours: -70 },
  ].map(({ hours, ...place }, index) => ({
    ...place,
    id: `sign-in-${index + 2}`,
    token: `practice-session-owner-dana.elsewhere-${index + 2}`,
    ownerId: 'owner-dana',
    last_seen_at: timeIn(hours),
  }));

export function openSignIns(owners: Owner[]) {
  const open: SignIn[] = elsewhere();
  const ended = new Set<string>();
  /** Expired sessions; `restore` makes them valid again. */
  let expired: SignIn[] = [];
  const events = new Map<string, SecurityEvent[]>();

  function begin(ownerId: string, token = `${firstToken(ownerId)}.${randomUUID()}`): SignIn {
    const made = { id: randomUUID(), token, ownerId, device: THIS_APP, ...here, last_seen_at: timeNow() };
    open.push(made);
    return made;
  }
  for (const { id } of owners) begin(id, firstToken(id));

  /** Accepts a session token from an earlier run of this platform. */
  function fromEarlierRun(token: string) {
    if (ended.has(token) || expired.length) return undefined;
    const owner = owners.find(({ id }) => token.startsWith(`${firstToken(id)}.`));
    return owner && begin(owner.id, token);
  }

  function end(wanted: (signIn: SignIn) => boolean) {
    for (const signIn of open.filter(wanted)) {
      ended.add(signIn.token);
      open.splice(open.indexOf(signIn), 1);
    }
  }

  /** An owner's security events, newest first. */
  function eventsOf(ownerId: string): SecurityEvent[] {
    const own = events.get(ownerId) ?? [];
    events.set(ownerId, own);
    return own;
  }

  return {
    begin,
    end,
    eventsOf,
    find(token = ''): SignIn | undefined {
      const found = open.find((signIn) => signIn.token === token) ?? fromEarlierRun(token);
      if (found) found.last_seen_at = timeNow();
      return found;
    },
    of: (ownerId: string) => open.filter((signIn) => signIn.ownerId === ownerId),
    /** The token of the owner's newest session, or the owner's first token if no session is open. */
    tokenOf: (ownerId: string) =>
      open.findLast((signIn) => signIn.ownerId === ownerId)?.token ?? firstToken(ownerId),
    expire() {
      expired.push(...open.splice(0));
    },
    restore() {
      open.unshift(...expired);
      expired = [];
    },
    note: (ownerId: string, event: string, result = 'ok') =>
      void eventsOf(ownerId).unshift({ created_at: timeNow(), event, result, ...here }),
  };
}
