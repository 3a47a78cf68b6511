// Runs in each of the app's own pages before their first script. Publishes `qv2`, their only way to the main process.
// In frames and on other origins it publishes nothing, and removes the function that `qv2` sends with.
import { events, requests } from '../../shared/channels.ts';
import { chooserChannel } from '../../shared/chooser.ts';
import { mapFewAtOnce } from '../../shared/few-at-once.ts';
import { ownOrigin, ownPageAddress } from '../../shared/own-origin.ts';
import {
  bytesPath,
  pack,
  receiveName,
  sendName,
  textHeader,
  unpack,
  type FromPage,
  type Long,
  type ToPage,
} from '../../shared/wire.ts';

type Row = {
  channel: string;
  ofBusiness?: true;
  send?: (...args: never[]) => unknown[];
  removable?: boolean;
};
type Rows = { [name: string]: Row | Rows };
type Question = { channel: string; resolve(value: unknown): void; reject(failure: Error): void };
type Listener = (...values: unknown[]) => void;

/**
 * How many long values, which are sent apart from their message (see `shared/wire.ts`), are sent or fetched at the same
 * time. A hundred requests at once would freeze the page.
 */
const longAtOnce = 6;

const page = globalThis as unknown as Record<string, unknown>;
const sendText = page[sendName] as ((text: string) => void) | undefined;
delete page[sendName];
if (sendText && window === top && location.origin === ownOrigin) {
  publish((message) => sendText(JSON.stringify(message)));
}

function publish(send: (message: FromPage) => void) {
  const waiting = new Map<number, Question>();
  const listeners = new Map<string, Set<Listener>>();
  /**
   * Maps each channel to the delivery of its latest event that waits for long values to load, or for an earlier event.
   */
  const fetching = new Map<string, Promise<void>>();
  let lastCall = 0;

  async function ask(channel: string, values: unknown[], business?: string, visit?: string) {
    const { text, long } = pack(values);
    const names = long.length ? await mapFewAtOnce(longAtOnce, long, uploadBytes) : [];
    return new Promise((resolve, reject) => {
      waiting.set(++lastCall, { channel, resolve, reject });
      send({ kind: 'ask', call: lastCall, channel, text, long: names, business, visit });
    });
  }

  function subscribe(channel: string, listener: Listener) {
    // a wrapper, so that the same function can subscribe twice
    const own: Listener = (...values) => listener(...values);
    const all = listeners.get(channel) ?? new Set();
    listeners.set(channel, all.add(own));
    return () => void all.delete(own);
  }

  /** Delivers an answer or event. A channel's events keep their order, even if one has to load long values first. */
  function receive(text: string) {
    const message = JSON.parse(text) as ToPage;
    if (message.kind === 'event') return receiveEvent(message);
    const call = waiting.get(message.call);
    waiting.delete(message.call);
    if (!call) return;
    // a call's answer waits for the events sent before it on its channel, such as those of a stream
    const before = fetching.get(call.channel);
    if (before) void before.then(() => settle(call, message));
    else settle(call, message);
  }

  function receiveEvent(event: Extract<ToPage, { kind: 'event' }>) {
    const deliver = (values: unknown) => listeners.get(event.channel)?.forEach((one) => tell(one, values));
    const before = fetching.get(event.channel);
    if (!before && !event.long.length) return deliver(unpack(event.text));
    const arrived = openText(event);
    const told = Promise.allSettled([before, arrived])
      .then(async () => deliver(await arrived))
      .catch(reportError)
      .finally(() => fetching.get(event.channel) === told && fetching.delete(event.channel));
    fetching.set(event.channel, told);
  }

  const memberFor =
    (business?: string, visit?: string) =>
    (row: Row) =>
    (...args: never[]) =>
      ask(row.channel, row.send ? row.send(...args) : args, business, visit);
  const subscription = (row: Row) => (listener: Listener) => {
    const remove = subscribe(row.channel, listener);
    return row.removable ? remove : undefined;
  };
  Object.defineProperty(globalThis, receiveName, { value: receive });
  if (location.href === ownPageAddress('chooser')) {
    // The folder chooser gets only this function, not `qv2`: a page that sees the owner's folders may do nothing else.
    Object.defineProperty(globalThis, chooserChannel, {
      value: (...values: unknown[]) => ask(chooserChannel, values),
    });
    return;
  }
  const qv2 = merge(
    {
      ...build(requests as unknown as Rows, memberFor(), ({ ofBusiness }) => !ofBusiness),
      inBusiness: (id: string, visit?: string) =>
        build(requests as unknown as Rows, memberFor(id, visit), ({ ofBusiness }) => Boolean(ofBusiness)),
    },
    build(events as unknown as Rows, subscription),
  );
  Object.defineProperty(globalThis, 'qv2', { value: qv2 });
}

function settle(call: Question, message: Exclude<ToPage, { kind: 'event' }>) {
  if (message.kind === 'failure') call.reject(Object.assign(new Error(message.message), message.refusal));
  else call.resolve(message.long.length ? openText(message) : unpack(message.text));
}

/** An error in one listener doesn't keep the others from being called. */
function tell(listener: Listener, values: unknown) {
  try {
    listener(...(values as unknown[]));
  } catch (failure) {
    reportError(failure);
  }
}

async function uploadBytes(bytes: Long): Promise<string> {
  // a blob is passed to the network as it is; a plain buffer would be copied at each step
  const body = new Blob([bytes as BlobPart]);
  const answer = await fetch(bytesPath, { method: 'POST', body });
  if (!answer.ok) throw new Error(`bytes not taken -> ${answer.status}`);
  return answer.text();
}

async function openText({ text, long }: { text: string; long: string[] }) {
  return unpack(text, await mapFewAtOnce(longAtOnce, long, downloadBytes));
}

/** Loads a long value. A text is decoded as soon as it arrives, without waiting for the message's other values. */
async function downloadBytes(name: string): Promise<Long> {
  const answer = await fetch(bytesPath + name);
  if (!answer.ok) throw new Error(`bytes not found -> ${answer.status}`);
  if (!answer.headers.has(textHeader)) return new Uint8Array(await answer.arrayBuffer());
  // decoded piece by piece: a video clip has 90 million characters, and decoding them in one step would freeze the page
  let text = '';
  const decoder = new TextDecoderStream('utf-8', { ignoreBOM: true });
  for await (const piece of answer.body!.pipeThrough(decoder)) text += piece;
  return text;
}

type Built = { [name: string]: unknown };

function build(rows: Rows, make: (row: Row) => unknown, isWanted: (row: Row) => boolean = () => true): Built {
  const built: Built = {};
  for (const [name, row] of Object.entries(rows)) {
    if (typeof row.channel !== 'string') built[name] = build(row as Rows, make, isWanted);
    else if (isWanted(row as Row)) built[name] = make(row as Row);
  }
  return built;
}

/** Requests and events share some groups, such as `qv2.screen`, so groups of the same name are joined. */
function merge(first: Built, second: Built): Built {
  const all = { ...first };
  for (const [name, value] of Object.entries(second)) {
    all[name] =
      typeof value === 'object' && name in first ? merge(first[name] as Built, value as Built) : value;
  }
  return Object.freeze(all);
}
