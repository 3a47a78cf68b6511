// Runs in each of the app's own pages before their first script and publishes `qv2`, their only way to the main
// process. In frames and on other origins it only takes the raw function away.
import { events, requests } from '../../shared/channels.ts';
import { ownOrigin } from '../../shared/own-origin.ts';
import { bytesPath, pack, receiveName, sendName, unpack, type FromPage, type ToPage } from '../../shared/wire.ts';

type Row = { channel: string; send?: (...args: never[]) => unknown[]; removable?: boolean };
type Rows = { [name: string]: Row | Rows };
type Listener = (...values: unknown[]) => void;

const page = globalThis as unknown as Record<string, unknown>;
const sendText = page[sendName] as ((text: string) => void) | undefined;
delete page[sendName];
if (sendText && window === top && location.origin === ownOrigin) {
  publish((message) => sendText(JSON.stringify(message)));
}

function publish(send: (message: FromPage) => void) {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(failure: Error): void }>();
  const listeners = new Map<string, Set<Listener>>();
  let lastCall = 0;
  let lastEvent = Promise.resolve();

  async function ask(channel: string, values: unknown[]) {
    const { text, long } = pack(values);
    const names = long.length ? await Promise.all(long.map(leaveBytes)) : [];
    return new Promise((resolve, reject) => {
      waiting.set(++lastCall, { resolve, reject });
      send({ kind: 'ask', call: lastCall, channel, text, long: names });
    });
  }

  function subscribe(channel: string, listener: Listener) {
    const own: Listener = (...values) => listener(...values); // the same function may subscribe twice
    const all = listeners.get(channel) ?? new Set();
    listeners.set(channel, all.add(own));
    return () => void all.delete(own);
  }

  async function receive(text: string) {
    const message = JSON.parse(text) as ToPage;
    if (message.kind === 'event') {
      // events keep their order also when one has bytes to fetch
      const arrived = message.long.length ? openText(message) : unpack(message.text);
      const before = lastEvent;
      const deliver = (values: unknown) => listeners.get(message.channel)?.forEach((listener) => tell(listener, values));
      if (!(arrived instanceof Promise) && !pendingEvents) return deliver(arrived);
      pendingEvents++;
      lastEvent = Promise.all([arrived, before])
        .then(([values]) => deliver(values))
        .catch(reportError)
        .finally(() => pendingEvents--);
      return;
    }
    const call = waiting.get(message.call);
    waiting.delete(message.call);
    if (message.kind === 'failure') return call?.reject(new Error(message.message));
    try {
      call?.resolve(message.long.length ? await openText(message) : unpack(message.text));
    } catch (failure) {
      call?.reject(failure as Error);
    }
  }
  let pendingEvents = 0;

  const member = (row: Row) => (...args: never[]) => ask(row.channel, row.send ? row.send(...args) : args);
  const subscription = (row: Row) => (listener: Listener) => {
    const remove = subscribe(row.channel, listener);
    return row.removable ? remove : undefined;
  };
  const qv2 = merge(build(requests as unknown as Rows, member), build(events as unknown as Rows, subscription));
  Object.defineProperty(globalThis, 'qv2', { value: qv2 });
  Object.defineProperty(globalThis, receiveName, { value: receive });
}

/** One listener's fault doesn't keep the others from hearing. */
function tell(listener: Listener, values: unknown) {
  try {
    listener(...(values as unknown[]));
  } catch (failure) {
    reportError(failure);
  }
}

async function leaveBytes(bytes: Uint8Array): Promise<string> {
  const answer = await fetch(bytesPath, { method: 'POST', body: bytes as Uint8Array<ArrayBuffer> });
  if (!answer.ok) throw new Error(`bytes not taken -> ${answer.status}`);
  return answer.text();
}

async function openText({ text, long }: { text: string; long: string[] }) {
  const bytes = await Promise.all(
    long.map(async (name) => new Uint8Array(await (await fetch(bytesPath + name)).arrayBuffer())),
  );
  return unpack(text, bytes);
}

type Built = { [name: string]: unknown };

function build(rows: Rows, make: (row: Row) => unknown): Built {
  const entries = Object.entries(rows).map(([name, row]) => {
    return [name, typeof row.channel === 'string' ? make(row as Row) : build(row as Rows, make)];
  });
  return Object.fromEntries(entries) as Built;
}

/** The groups hold questions and events alike. */
function merge(first: Built, second: Built): Built {
  const all = { ...first };
  for (const [name, value] of Object.entries(second)) {
    all[name] = typeof value === 'object' && name in first ? merge(first[name] as Built, value as Built) : value;
  }
  return Object.freeze(all);
}
