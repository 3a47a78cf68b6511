// Fake pages and views for unit tests. Addresses load at once.
import { ownOrigin } from '../shared/own-origin.ts';
import { pack, unpack } from '../shared/wire.ts';
import { makeEmitter } from './emitter.ts';
import type { Size } from './picture-size.ts';
import type {
  Cookie,
  Inspector,
  LoadOutcome,
  PageEvents,
  PageGuard,
  PageInput,
  Partition,
  Seal,
  ViewOptions,
  ViewPlace,
} from './types.ts';

export type ViewInMemory = ReturnType<typeof makeView>;

/** Copies values, as happens to those in messages between a page and the main process. */
function copied<Values>(values: Values): Values {
  const { text, long } = pack(values);
  return unpack(text, long) as Values;
}

export function makePage(startAddress: string, partition: Partition, bridgeOrigin = ownOrigin) {
  const events = makeEmitter<PageEvents>();
  const guards: PageGuard[] = [];
  const messages: [channel: string, ...values: unknown[]][] = [];
  let history: { id: number; address: string }[] = [];
  let current = 0;
  let lastEntry = 0;

  function arrive(entry: { id: number; address: string }) {
    const { address } = entry;
    self.address = address;
    current = entry.id;
    events.emit('changed');
    events.emit('loading', address);
    events.emit('history', { address, current, entries: history.map(({ id }) => id) });
    events.emit('document-ready');
    events.emit('loaded');
  }

  function returnTo(id: number) {
    const entry = history.find((one) => one.id === id);
    if (entry) arrive(entry);
  }

  const self = {
    ...events,
    address: startAddress,
    title: '',
    isLoading: false,
    zoom: 1,
    /** Messages that the app sent to the page, oldest first. */
    messages,
    async load(address: string): Promise<LoadOutcome> {
      const entry = { id: ++lastEntry, address };
      history = [...history.filter(({ id }) => id <= current), entry];
      arrive(entry);
      return { loaded: true, status: 200 };
    },
    reload: (): void => arrive({ id: current, address: self.address }),
    stopLoading() {},
    endScripts: async (): Promise<void> => void (await self.load('about:blank')),
    seal: async (_seal: Seal): Promise<void> => {},
    inspect: async (): Promise<Inspector> => Promise.reject(new Error('there is no browser')),
    fetch: async (_address: string): Promise<Response> => Promise.reject(new Error('there is no browser')),
    returnTo,
    setZoom(factor: number) {
      self.zoom = factor;
    },
    focus() {},
    setCookie: (origin: string, cookie: Cookie) => partition.setCookie(origin, cookie),
    send(channel: string, ...values: unknown[]) {
      if (self.address.startsWith(`${bridgeOrigin}/`)) messages.push([channel, ...copied(values)]);
    },
    run: async (_script: string): Promise<unknown> => undefined,
    /** Input that the app gave the page, oldest first. */
    inputs: [] as PageInput[],
    async input(event: PageInput): Promise<void> {
      self.inputs.push(event);
    },
    picture: async () => Buffer.alloc(0),
    guard: (guard: PageGuard) => void guards.push(guard),
    /** Makes the page navigate by itself, as after a click on a link. */
    navigate(next: string, method = 'GET') {
      if (guards.every((guard) => guard.mayNavigate(next, method, false))) void self.load(next);
    },
    openWindow: (wanted: string) => guards.forEach((guard) => guard.wantsWindow(wanted)),
  };
  return self;
}

export function makeView(options: ViewOptions, partition: Partition) {
  const self = Object.assign(makePage('', partition, options.bridge?.origin), {
    options,
    place: null as ViewPlace | null,
    removed: false,
    show(place: ViewPlace) {
      self.place = place;
    },
    hide() {
      self.place = null;
    },
    drawUnseen(_size: Size) {
      self.place = null;
    },
    remove() {
      if (self.removed) return;
      self.place = null;
      self.removed = true;
      self.emit('closed');
    },
  });
  return self;
}
