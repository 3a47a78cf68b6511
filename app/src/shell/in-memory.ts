// Fake windows and desktop services (a `Shell`) for unit tests. They record the app's calls, and let tests act as the
// owner, a page or the system.
import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AnswerOf, RequestChannel, SentTo } from '../shared/channels.ts';
import { ownPageAddress } from '../shared/own-origin.ts';
import { unpack, type FromPage, type ToPage } from '../shared/wire.ts';
import { takeBytes } from './browser/long-bytes.ts';
import { close, makeExchange } from './channels.ts';
import { makeEmitter } from './emitter.ts';
import { makeDesktop, pretendPicture, usualComputer, type Computer } from './in-memory-desktop.ts';
import { makePage, makeView, type ViewInMemory } from './in-memory-page.ts';
import {
  ownPartition,
  type AppEvents,
  type Bounds,
  type Cookie,
  type Folder,
  type PagePermission,
  type Partition,
  type PictureForm,
  type Sender,
  type Shell,
  type ViewOptions,
  type WindowEvents,
  type WindowOptions,
} from './types.ts';

export type { Computer, ViewInMemory };
export type ShellInMemory = ReturnType<typeof makeShellInMemory>;
export type WindowInMemory = ReturnType<typeof makeWindow>;

export function makeShellInMemory(options: Partial<Computer> = {}) {
  const computer: Computer = { ...usualComputer(), ...options };
  const windows: WindowInMemory[] = [];
  const partitions = new Map<string, ReturnType<typeof makePartition>>();
  const channels = makeExchange();

  function partition(name: string) {
    const found = partitions.get(name) ?? makePartition();
    partitions.set(name, found);
    return found;
  }

  /** The business that the main window's page has opened. */
  let shownBusiness = 'default';

  /** Sends a request like a page; by default like the main window's page. */
  async function askFrom<Channel extends RequestChannel>(
    from: Partial<Sender>,
    channel: Channel,
    ...values: SentTo<Channel>
  ): Promise<AnswerOf<Channel>> {
    const page = from.page ?? makePage(ownPageAddress('main-window'), partition(ownPartition));
    const sender: Sender = { page, isMainFrame: true, address: page.address, ...from };
    const reply = await new Promise<ToPage>((resolve, reject) => {
      const business = from.business ?? shownBusiness;
      const question: FromPage = { kind: 'ask', call: 0, channel, ...close(values), business };
      channels.arrived(sender, question, resolve).catch(reject);
    });
    if (reply.kind === 'failure') throw Object.assign(new Error(reply.message), reply.refusal);
    if (channel === 'business:select') shownBusiness = String(values[0]);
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
      const window = makeWindow(options, partition, () => windows.forEach((other) => other.blur()));
      windows.push(window);
      return window;
    },
    partition,
    fitPicture: async (_bytes: Uint8Array, form: PictureForm) =>
      pretendPicture({ width: 1920, height: 1080 }, form),
    joinPictures: async (_parts: unknown, height: number, _form: PictureForm) =>
      pretendPicture({ width: 1366, height }, {}),
    /** Hidden pages aren't simulated. A test that needs one replaces this function. */
    withHiddenPage: (() => Promise.reject(new Error('there is no browser'))) as Shell['withHiddenPage'],
    forgetHistory() {},
    inputHelper: () => computer.inputHelper,
    giveAgentsInput: (input) => input(),
    windowProcess: async () => 1,
    askFrom,
    showBusiness: (id: string) => void (shownBusiness = id),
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
    /** Set when the app has ended. */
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

function makeWindow(options: WindowOptions, partition: (name: string) => Partition, blurAll: () => void) {
  const events = makeEmitter<WindowEvents>();
  const page =
    typeof options.page === 'string'
      ? makePage(ownPageAddress(options.page), partition(ownPartition))
      : makePage('', partition(options.page.partition), options.page.bridge?.origin);
  const views: ViewInMemory[] = [];
  const bounds: Bounds = { x: 0, y: 0, width: options.width, height: options.height };
  const self = {
    ...events,
    options,
    page,
    /** Every view added so far, removed ones included. */
    views,
    addView(viewOptions: ViewOptions) {
      const view = makeView(viewOptions, partition(viewOptions.partition));
      views.push(view);
      return view;
    },
    visible: false,
    focused: false,
    minimised: false,
    maximised: false,
    destroyed: false,
    flashes: 0,
    isVisible: (): boolean => self.visible,
    isFocused: (): boolean => self.focused,
    isMinimised: (): boolean => self.minimised,
    isMinimisedByNow: async (): Promise<boolean> => self.minimised,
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
      const wasVisible = self.visible;
      self.visible = false;
      self.blur();
      if (wasVisible) events.emit('hidden');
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
    keepAwake(_awake: boolean) {},
    close() {
      if (!self.destroyed && events.agreed('closing')) self.destroy();
    },
    destroy() {
      if (self.destroyed) return;
      self.hide();
      self.destroyed = true;
      for (const view of views) view.remove();
      page.emit('closed');
      events.emit('closed');
    },
    /** Acts as the owner who clicks into the window. */
    focus() {
      if (self.focused) return;
      blurAll();
      self.focused = true;
      events.emit('focused');
    },
    /** Acts as the owner who clicks into another window. */
    blur() {
      if (!self.focused) return;
      self.focused = false;
      events.emit('blurred');
    },
  };
  options.parent?.on('closed', self.destroy);
  return self;
}

function makePartition() {
  const servers = new Map<string, (request: Request) => Response | Promise<Response>>();
  const self = {
    /** Maps origins to their granted permissions. */
    permissions: {} as Record<string, PagePermission[]>,
    cookies: [] as (Cookie & { origin: string })[],
    /** What was cleared, in order: an origin, "everything", or "storage" for all but the cookies. */
    cleared: [] as string[],
    serve(origin: string, answer: (request: Request) => Response | Promise<Response>) {
      servers.set(origin, answer);
    },
    /** Acts as a page that requests an address on an origin that the app serves. */
    async fetch(address: string, init?: RequestInit): Promise<Response> {
      const answer = servers.get(new URL(address).origin);
      if (!answer) throw new Error(`Nothing serves ${address}`);
      return answer(new Request(address, init));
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
    async clearStorage() {
      self.cleared.push('storage');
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
