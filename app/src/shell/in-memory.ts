// A pretend desktop for unit tests: the shell's types without browser, system services or timers. It remembers what
// the app did to it, and lets a test do what the owner, a page or the system would do.
import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AnswerOf, RequestChannel, SentTo } from '../shared/channels.ts';
import { ownOrigin, ownPageAddress } from '../shared/own-origin.ts';
import { pack, unpack, type FromPage, type ToPage } from '../shared/wire.ts';
import { takeBytes } from './browser/long-bytes.ts';
import { close, makeExchange } from './channels.ts';
import { makeEmitter } from './emitter.ts';
import { makeDesktop, pretendPicture, usualComputer, type Computer } from './in-memory-desktop.ts';
import type {
  AppEvents,
  Bounds,
  Cookie,
  Folder,
  PageEvents,
  PageGuard,
  PagePermission,
  PictureForm,
  Sender,
  Shell,
  WindowEvents,
  WindowOptions,
} from './types.ts';

export type { Computer };
export type ShellInMemory = ReturnType<typeof makeShellInMemory>;
export type WindowInMemory = ReturnType<typeof makeWindow>;
export type PageInMemory = ReturnType<typeof makePage>;

export function makeShellInMemory(options: Partial<Computer> = {}) {
  const computer: Computer = { ...usualComputer(), ...options };
  const windows: WindowInMemory[] = [];
  const partitions = new Map<string, ReturnType<typeof makePartition>>();
  const channels = makeExchange();

  /** Asks as some page would, as the main window's when nothing else is said. */
  async function askFrom<Channel extends RequestChannel>(
    from: Partial<Sender>,
    channel: Channel,
    ...values: SentTo<Channel>
  ): Promise<AnswerOf<Channel>> {
    const page = from.page ?? makePage(ownPageAddress('main-window'));
    const sender: Sender = { page, isMainFrame: true, address: page.address, ...from };
    const reply = await new Promise<ToPage>((resolve, reject) => {
      const question: FromPage = { kind: 'ask', call: 0, channel, ...close(values) };
      channels.arrived(sender, question, resolve).catch(reject);
    });
    if (reply.kind === 'failure') throw new Error(reply.message);
    return unpack(reply.text, reply.long.map(takeBytes)) as AnswerOf<Channel>;
  }

  return {
    computer,
    app: makeApp(computer, () => windows.every((window) => (window.close(), window.destroyed))),
    channels,
    secrets: makeSecrets(computer),
    desktop: makeDesktop(computer),
    /** Every window opened so far, destroyed ones included. */
    windows,
    openWindow(options: WindowOptions) {
      const window = makeWindow(options, () => windows.forEach((other) => other.blur()));
      windows.push(window);
      return window;
    },
    partition(name: string) {
      const partition = partitions.get(name) ?? makePartition();
      partitions.set(name, partition);
      return partition;
    },
    fitPicture: async (_bytes: Uint8Array, form: PictureForm) =>
      pretendPicture({ width: 1920, height: 1080 }, form),
    /** Only a browser can draw one: a test that needs it puts its own here. */
    withHiddenPage: (() => Promise.reject(new Error('there is no browser'))) as Shell['withHiddenPage'],
    askFrom,
    ask: <Channel extends RequestChannel>(channel: Channel, ...values: SentTo<Channel>) =>
      askFrom({}, channel, ...values),
  } satisfies Shell & Record<string, unknown>;
}

function makeApp(computer: Computer, closeWindows: () => boolean) {
  const events = makeEmitter<AppEvents>();
  let root = '';
  let profile = '';
  const self = {
    ...events,
    /** Set once the app has ended. */
    exitCode: undefined as number | undefined,
    relaunchedWith: undefined as string[] | undefined,
    version: '1.0.0.0',
    get locale(): string {
      return computer.locale;
    },
    folder(name: Folder): string {
      if (name === 'profile' && profile) return profile;
      root ||= mkdtempSync(join(tmpdir(), 'pretend-computer-'));
      const folder = join(root, name);
      mkdirSync(folder, { recursive: true });
      return folder;
    },
    moveProfile(folder: string) {
      profile = folder;
    },
    claimInstance: async () => computer.isFirstInstance,
    ready: async () => {},
    quit() {
      if (!events.agreed('before-quit') || !closeWindows()) return;
      events.emit('will-quit');
      self.exitCode = 0;
    },
    exit(code: number) {
      self.exitCode = code;
    },
    relaunch(args: string[]) {
      self.relaunchedWith = args;
    },
  };
  return self;
}

/** Values as they arrive on the other side of the bridge. */
function copied<Values>(values: Values): Values {
  const { text, long } = pack(values);
  return unpack(text, long) as Values;
}

function makePage(startAddress: string) {
  const events = makeEmitter<PageEvents>();
  const guards: PageGuard[] = [];
  const messages: [channel: string, ...values: unknown[]][] = [];
  let address = startAddress;

  function load(next: string) {
    address = next;
    events.emit('loading', address);
    events.emit('document-ready');
    events.emit('loaded');
  }

  return {
    ...events,
    get address() {
      return address;
    },
    /** What the app told the page, oldest first. */
    messages,
    load,
    reload: () => load(address),
    send(channel: string, ...values: unknown[]) {
      if (address.startsWith(`${ownOrigin}/`)) messages.push([channel, ...copied(values)]);
    },
    run: async (): Promise<unknown> => undefined,
    input() {},
    picture: async () => Buffer.alloc(0),
    guard: (guard: PageGuard) => void guards.push(guard),
    /** The page itself goes somewhere, as a pressed link does. */
    navigate(next: string) {
      if (guards.every((guard) => guard.mayNavigate(next))) load(next);
    },
    openWindow: (wanted: string) => guards.forEach((guard) => guard.wantsWindow(wanted)),
  };
}

function makeWindow(options: WindowOptions, blurAll: () => void) {
  const events = makeEmitter<WindowEvents>();
  const page = makePage(ownPageAddress(options.page));
  const bounds: Bounds = { x: 0, y: 0, width: options.width, height: options.height };
  const self = {
    ...events,
    options,
    page,
    visible: false,
    focused: false,
    minimised: false,
    maximised: false,
    destroyed: false,
    flashes: 0,
    isVisible: (): boolean => self.visible,
    isFocused: (): boolean => self.focused,
    isMinimised: (): boolean => self.minimised,
    isDestroyed: (): boolean => self.destroyed,
    bounds: () => ({ ...bounds }),
    show({ focus = true } = {}) {
      const appears = !self.visible;
      self.visible = true;
      self.minimised = false;
      if (appears) events.emit('shown');
      if (focus) self.focus();
    },
    hide() {
      self.visible = false;
      self.blur();
    },
    minimise() {
      self.minimised = true;
      self.blur();
    },
    maximise() {
      self.maximised = true;
      self.show();
    },
    centre() {},
    setBounds(change: Partial<Bounds>) {
      Object.assign(bounds, change);
      events.emit('placed', { ...bounds });
    },
    flash() {
      self.flashes++;
    },
    close() {
      if (!self.destroyed && events.agreed('closing')) self.destroy();
    },
    destroy() {
      if (self.destroyed) return;
      self.hide();
      self.destroyed = true;
      page.emit('closed');
      events.emit('closed');
    },
    /** The owner clicks into the window. */
    focus() {
      if (self.focused) return;
      blurAll();
      self.focused = true;
      events.emit('focused');
    },
    /** The owner goes elsewhere. */
    blur() {
      if (!self.focused) return;
      self.focused = false;
      events.emit('blurred');
    },
  };
  return self;
}

function makePartition() {
  const servers = new Map<string, (request: Request) => Response | Promise<Response>>();
  const self = {
    /** By origin. */
    permissions: {} as Record<string, PagePermission[]>,
    cookies: [] as (Cookie & { origin: string })[],
    /** The origins that were cleared, "everything" for all at once. */
    cleared: [] as string[],
    serve(origin: string, answer: (request: Request) => Response | Promise<Response>) {
      servers.set(origin, answer);
    },
    /** A page's request to an origin that the app serves. */
    async fetch(address: string): Promise<Response> {
      const answer = servers.get(new URL(address).origin);
      if (!answer) throw new Error(`Nothing serves ${address}`);
      return answer(new Request(address));
    },
    grant(origin: string, permissions: PagePermission[]) {
      self.permissions[origin] = permissions;
    },
    async setCookie(origin: string, cookie: Cookie) {
      await self.removeCookie(origin, cookie.name);
      self.cookies.push({ origin, ...cookie });
    },
    async removeCookie(origin: string, name: string) {
      self.cookies = self.cookies.filter((cookie) => cookie.origin !== origin || cookie.name !== name);
    },
    async clear(origin?: string) {
      self.cookies = self.cookies.filter((cookie) => origin && cookie.origin !== origin);
      self.cleared.push(origin ?? 'everything');
    },
  };
  return self;
}

function makeSecrets(computer: Computer) {
  const seal = 'sealed:';
  return {
    available: () => computer.hasKeyring,
    encrypt(text: string) {
      if (!computer.hasKeyring) throw new Error('no keyring');
      return Buffer.from(seal + Buffer.from(text).toString('base64'));
    },
    decrypt(bytes: Buffer) {
      const text = bytes.toString();
      if (!computer.hasKeyring || !text.startsWith(seal)) throw new Error('not encrypted with this key');
      return Buffer.from(text.slice(seal.length), 'base64').toString();
    },
  };
}
