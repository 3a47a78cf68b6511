// A stand-in for the owner's desktop: a bus, a display with a window manager, a tray, notices, choosers and a keyring.
// The functions return null if a program isn't installed, so that a test can be skipped.
import { spawn, type ChildProcess } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { pathToFileURL } from 'node:url';
import type { XTest } from 'x11';
import {
  busItself,
  callBus,
  connectBus,
  hearBus,
  offerObject,
  readBusProperty,
  Variant,
  type Bus,
  type Place,
  type Value,
} from '../../app/src/shell/desktop/bus.ts';
import { noticeService } from '../../app/src/shell/desktop/notices.ts';
import { portalPlace } from '../../app/src/shell/desktop/portal.ts';
import { watcher } from '../../app/src/shell/desktop/tray.ts';
import { ask, type Display } from '../../app/src/shell/desktop/x11.ts';

interface PracticePart {
  address: string;
  stop(): void;
}

/** Starts a program and resolves with the first line it writes to `channel`: where it can be reached. */
async function startProgram(
  program: string,
  args: string[],
  channel: 1 | 3 = 1,
  env = process.env,
): Promise<PracticePart | null> {
  const stdio = [0, 1, 2, 3].map((each) => (each === channel || each === 2 ? 'pipe' : 'ignore'));
  const child: ChildProcess = spawn(program, args, { stdio: stdio as 'pipe'[], env });
  let complaints = '';
  child.stderr?.on('data', (text) => (complaints += String(text)));
  const address = await new Promise<string | null>((resolve) => {
    createInterface(child.stdio[channel] as Readable).once('line', resolve);
    child.once('error', () => resolve(null));
    child.once('exit', () => resolve(null));
  });
  if (address === null) {
    console.log(`skipped: ${program} is not installed or did not start\n${complaints}`);
    return null;
  }
  return { address, stop: () => void child.kill() };
}

/** A session bus on which no service runs, so that tests can't reach the developer's own keyring. */
export async function startPracticeBus(): Promise<PracticePart | null> {
  const folder = mkdtempSync(join(tmpdir(), 'practice-bus-'));
  const settings = join(folder, 'bus.conf');
  writeFileSync(
    settings,
    `<busconfig><listen>unix:path=${folder}/bus</listen><auth>EXTERNAL</auth><policy context="default">
     <allow own="*"/><allow send_destination="*"/><allow receive_sender="*"/></policy></busconfig>`,
  );
  const bus = await startProgram('dbus-daemon', [
    `--config-file=${settings}`,
    '--nofork',
    '--print-address=1',
  ]);
  const remove = () => rmSync(folder, { recursive: true, force: true });
  if (!bus) remove();
  return bus && { address: bus.address, stop: () => (bus.stop(), remove()) };
}

/** An invisible display with a window manager. With `keepsKeys` the manager keeps keys such as Alt+Tab for itself. */
export async function startPracticeDisplay({
  size = '1280x900',
  keepsKeys = true,
} = {}): Promise<PracticePart | null> {
  // without -noreset the server restarts whenever its last client leaves, and refuses clients that connect meanwhile
  const screen = ['-screen', '0', `${size}x24`, '-nolisten', 'tcp', '-noreset'];
  const server = await startProgram('Xvfb', ['-displayfd', '3', ...screen], 3);
  if (!server) return null;
  const address = `:${server.address}`;
  const settings = keepsKeys
    ? []
    : ['--config-file', join(import.meta.dirname, 'keyless-window-manager.xml')];
  const manager = await startProgram('openbox', [...settings, '--startup', 'echo ready'], 1, {
    ...process.env,
    DISPLAY: address,
  });
  if (!manager) server.stop();
  return manager && { address, stop: () => (manager.stop(), server.stop()) };
}

/** A system tray whose icon a test can click. It needs the address of the bus in DBUS_SESSION_BUS_ADDRESS. */
export async function startPracticeTray() {
  const bus = await connectPracticeBus();
  let icon = '';
  let isTaken: (name: string) => void = () => {};
  const taken = new Promise<string>((resolve) => (isTaken = resolve));
  offerObject(bus, watcher[1], watcher[2], {
    properties: { IsStatusNotifierHostRegistered: ['b', () => true] },
    methods: {
      RegisterStatusNotifierItem: ['s', '', (name: string) => isTaken((icon = name))],
    },
  });
  await callBus(bus, busItself, 'RequestName', 'su', watcher[0], 0);

  const told: string[] = [];
  const member = ['NewToolTip', 'LayoutUpdated'];
  await Promise.all(member.map((each) => hearBus(bus, { member: each }, () => told.push(each))));

  type Entry = Value<[id: number, about: Record<string, Value<string>>]>;
  async function menu() {
    const place: Place = [icon, '/MenuBar', 'com.canonical.dbusmenu'];
    const [, root] = await callBus(bus, place, 'GetLayout', 'iias', 0, -1, []);
    return (root as [number, unknown, Entry[]])[2].map(({ value: [id, about] }) => ({
      label: about.label?.value ?? 'line',
      choose: () => callBus(bus, place, 'Event', 'isvu', id, 'clicked', new Variant('s', ''), 0),
    }));
  }
  const item = (): Place => [icon, '/StatusNotifierItem', 'org.kde.StatusNotifierItem'];
  return {
    /** Resolves when the app has put its icon here. */
    taken,
    /** The signals with which the app said that something changed. */
    told,
    read: (name: string) => readBusProperty(bus, item(), name),
    click: () => callBus(bus, item(), 'Activate', 'ii', 0, 0),
    menu,
    async choose(label: string) {
      const entry = (await menu()).find((each) => each.label === label);
      if (!entry) throw new Error(`The tray's menu has no "${label}"`);
      await entry.choose();
    },
    stop: () => bus.disconnect(),
  };
}

/** A notification service that reads markup in a notice's body, as most do. */
export async function startPracticeNotices() {
  const bus = await connectPracticeBus();
  const [name, path, face] = noticeService;
  /** Oldest first. */
  const shown: { title: string; body: string; click(): void }[] = [];
  let refusal = '';

  function notify(
    _app: string,
    _replaces: number,
    _icon: string,
    title: string,
    body: string,
    actions: string[],
  ) {
    if (refusal) throw new Error(refusal);
    const id = shown.length + 1;
    function click() {
      if (actions.includes('default')) tell('ActionInvoked', 'us', id, 'default');
      tell('NotificationClosed', 'uu', id, 2);
    }
    return shown.push({ title, body, click });
  }
  const tell = offerObject(bus, path, face, {
    methods: {
      GetCapabilities: ['', 'as', () => ['actions', 'body', 'body-markup']],
      Notify: ['susssasa{sv}i', 'u', notify],
    },
  });
  await callBus(bus, busItself, 'RequestName', 'su', name, 0);
  return { shown, refuse: (reason: string) => void (refusal = reason), stop: () => bus.disconnect() };
}

/**
 * The desktop's own file chooser. A request stays open until the test answers it; an answer without a path cancels it.
 */
export async function startPracticePortal() {
  const bus = await connectPracticeBus();
  const [name, path, face] = portalPlace('FileChooser');
  const asked: { member: string; parent: string; options: object; answer(paths: string[]): void }[] = [];

  const open = (member: string) => (parent: string, _title: string, given: Record<string, Value>) => {
    const options = Object.fromEntries(Object.entries(given).map(([key, { value }]) => [key, value]));
    const request = `${path}/request/asker/${String(options['handle_token'])}`;
    const tell = offerObject(bus, request, 'org.freedesktop.portal.Request', {});
    function answer(paths: string[]) {
      const uris = new Variant(
        'as',
        paths.map((one) => pathToFileURL(one).href),
      );
      tell('Response', 'ua{sv}', paths.length ? 0 : 1, { uris });
    }
    asked.push({ member, parent, options, answer });
    return request;
  };
  offerObject(bus, path, face, {
    properties: { version: ['u', () => 3] },
    methods: { OpenFile: ['ssa{sv}', 'o', open('OpenFile')], SaveFile: ['ssa{sv}', 'o', open('SaveFile')] },
  });
  await callBus(bus, busItself, 'RequestName', 'su', name, 0);
  return { asked, stop: () => bus.disconnect() };
}

const secretsPath = '/org/freedesktop/secrets';

/** A keyring with one collection. A locked one stays locked until `unlock`. */
export async function startPracticeKeyring({ locked = false } = {}) {
  const bus = await connectPracticeBus();
  const face = (name: string) => `org.freedesktop.Secret.${name}`;
  const collection = `${secretsPath}/collection/login`;
  const question = `${secretsPath}/prompt/1`;
  const nothing = '/';
  type Secret = [session: string, parameters: Buffer, value: Buffer, type: string];
  const items: { path: string; attributes: string; secret: Secret }[] = [];
  let isLocked = locked;

  offerObject(bus, secretsPath, face('Service'), {
    methods: {
      OpenSession: ['sv', 'vo', () => [new Variant('s', ''), `${secretsPath}/session/1`]],
      ReadAlias: ['s', 'o', () => collection],
      SearchItems: [
        'a{ss}',
        'aoao',
        (attributes: object) => {
          const found = items
            .filter((item) => item.attributes === JSON.stringify(attributes))
            .map((item) => item.path);
          return isLocked ? [[], found] : [found, []];
        },
      ],
      Unlock: ['ao', 'aoo', (paths: string[]) => (isLocked ? [[], question] : [paths, nothing])],
    },
  });
  offerObject(bus, collection, face('Collection'), {
    methods: {
      CreateItem: [
        'a{sv}(oayays)b',
        'oo',
        (properties: Record<string, Value>, secret: Secret) => {
          const path = `${collection}/${items.length + 1}`;
          items.push({
            path,
            attributes: JSON.stringify(properties[face('Item.Attributes')]?.value),
            secret,
          });
          offerObject(bus, path, face('Item'), { methods: { GetSecret: ['o', '(oayays)', () => secret] } });
          return [path, nothing];
        },
      ],
    },
  });
  const answer = offerObject(bus, question, face('Prompt'), { methods: { Prompt: ['s', '', () => {}] } });
  await callBus(bus, busItself, 'RequestName', 'su', 'org.freedesktop.secrets', 0);
  return {
    unlock() {
      isLocked = false;
      answer('Completed', 'bv', false, new Variant('s', ''));
    },
    stop: () => bus.disconnect(),
  };
}

/** Presses the keys with these X11 symbols together and lets them go. */
export async function pressKeys({ X, server }: Display, symbols: number[], heldFor = 0) {
  const { min_keycode: first, max_keycode: last } = server;
  const keyboard = await ask<number[][]>((answer) => X.GetKeyboardMapping(first, last - first + 1, answer));
  const keys = symbols.map((symbol) => first + keyboard.findIndex((all) => all.includes(symbol)));
  const test = await ask<XTest>((answer) => X.require('xtest', answer));
  for (const key of keys) test.FakeInput(test.KeyPress, key, 0, 0, 0, 0);
  await new Promise((resolve) => setTimeout(resolve, heldFor));
  for (const key of keys.reverse()) test.FakeInput(test.KeyRelease, key, 0, 0, 0, 0);
}

async function connectPracticeBus(): Promise<Bus> {
  const bus = await connectBus('session');
  if (!bus) throw new Error('The practice desktop needs a session bus');
  return bus;
}
