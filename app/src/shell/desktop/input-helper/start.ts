// The input helper for X11, a separate process that controls mouse and keyboard. It reads JSON requests and writes JSON
// answers, one a line. Whatever ends it, it first releases all keys and restores the keyboard. Its argument is the id
// of the process that owns the app's windows, which get no input.
import { createInterface } from 'node:readline';
import { setTimeout as pause } from 'node:timers/promises';
import type { XTest } from 'x11';
import type { Bounds, Point } from '../../types.ts';
import { ask, connectDisplay } from '../x11.ts';
import { openControls, type Control, type Typed } from './controls.ts';
import { openKeyboard } from './keyboard.ts';
import { openOneWindow, WindowChanged } from './one-window.ts';
import { openOwnWindows } from './own-windows.ts';
import { centreOf, openScreen, processName, type ScreenWindow } from './screen.ts';

interface Request {
  id: string;
  op: string;
  fx: number;
  fy: number;
  display?: number;
  /** The window for which the input is meant. */
  window?: string;
  text: string;
  keys: string;
  amount: number;
  snapshot: string;
  index: number;
  on_display: number;
  exclude_pid: number;
  max: number;
  budget_ms: number;
}

const [LEFT, RIGHT, WHEEL_UP, WHEEL_DOWN] = [1, 3, 4, 5];
/** The amount of scrolling for one notch of a wheel. */
const NOTCH = 120;
const MOST_NOTCHES = 50;

const display = await connectDisplay();
if (!display) {
  console.error('The X11 display does not answer.');
  process.exit(1);
}
const { X, root } = display;
const test = await ask<XTest>((answer) => X.require('xtest', answer));
const own = await openOwnWindows(display, Number(process.argv[2]));
const here = openOneWindow(display);
const [keyboard, screen] = await Promise.all([
  openKeyboard(display, test, async () => {
    await own.spareKeyboard();
    await here.keepKeyboard();
  }),
  openScreen(display),
]);
const opening = openControls();
let look: { snapshot: string; window: number; controls: Control[] } | undefined;
const buttonsDown = new Set<number>();
let isLeaving = false;

function turnButton(button: number, isDown: boolean) {
  if (isLeaving && isDown) return;
  test.FakeInput(isDown ? test.ButtonPress : test.ButtonRelease, button, 0, 0, 0, 0);
  if (isDown) buttonsDown.add(button);
  else buttonsDown.delete(button);
}

function movePointer({ x, y }: Point) {
  test.FakeInput(test.MotionNotify, 0, 0, root, x, y);
}

/** Presses a mouse button at a place, or else where the pointer is. */
async function press(button: number, times = 1, place?: Point) {
  for (let time = 0; time < times; time++) {
    await (place ? own.spareAt(place) : own.spareUnderPointer());
    await here.keepPointer(place);
    if (place) movePointer(place); // moved again, since the owner may have moved the mouse
    turnButton(button, true);
    await pause(15);
    turnButton(button, false);
    await pause(15);
  }
  await X.sync();
}

/** The display with this number, or the first one. */
async function displayAt(index = 0): Promise<Bounds> {
  const displays = await screen.displays();
  const found = displays[index] ?? displays[0];
  if (!found) throw new Error('there is no display');
  return found;
}

async function moveTo({ fx, fy, display: index, window }: Request): Promise<Point> {
  const { x, y, width, height } = await displayAt(index);
  const inside = (fraction: number, size: number) =>
    Math.min(size - 1, Math.max(0, Math.round((Number(fraction) || 0) * size)));
  const place = { x: x + inside(fx, width), y: y + inside(fy, height) };
  await own.spareAt(place);
  if (window) await here.keepKeyboard();
  movePointer(place);
  await X.sync();
  await pause(30); // some controls react only after the pointer has been over them for a moment
  return place;
}

/** Clicks and returns the clicked window; for a click on a menu, the front window. */
async function clickAt(request: Request, button: number, times?: number) {
  const place = await moveTo(request);
  const top = await screen.at(place);
  const clicked = top && (await here.gets(top.id, place).catch(() => false)) ? top : await screen.active();
  await press(button, times, place);
  return clicked ? tellOf(clicked) : {};
}

const tellOf = async ({ id, title, pid }: ScreenWindow) => ({
  window: title,
  process: await processName(pid),
  hwnd: String(id),
});

function fractions({ x, y }: Point, area: Bounds) {
  return { fx: (x - area.x) / area.width, fy: (y - area.y) / area.height };
}

async function compare(text: string): Promise<Typed> {
  const [controls, window] = await Promise.all([opening, screen.active()]);
  if (!controls || !window) return 'unknown';
  return controls.compare(window, text).catch(() => 'unknown');
}

const answers: Record<string, (request: Request) => Promise<object>> = {
  async move(request) {
    await moveTo(request);
    return {};
  },
  click: (request) => clickAt(request, LEFT),
  double_click: (request) => clickAt(request, LEFT, 2),
  right_click: (request) => clickAt(request, RIGHT),
  async scroll({ amount, window }) {
    if (window) await here.keepKeyboard();
    const notches = Math.min(MOST_NOTCHES, Math.max(1, Math.round(Math.abs(amount) / NOTCH)));
    await press(amount < 0 ? WHEEL_DOWN : WHEEL_UP, notches);
    return {};
  },
  async key({ keys }) {
    await keyboard.press(keys);
    return {};
  },
  async type({ text }) {
    await keyboard.type(text, async (typed) => {
      const held = await compare(typed);
      if (held !== 'match') await pause(1000); // the text can't be checked, so the program gets time to read the keys
    });
    const isHere = await here.keepKeyboard().then(
      () => true,
      () => false,
    );
    return { typed: isHere ? await compare(text.replace(/\r\n?/g, '\n')) : 'unknown' };
  },
  async ui_front() {
    const window = await screen.active();
    if (!window) throw new Error('no window is in front');
    return tellOf(window);
  },
  async elements({ snapshot, on_display, exclude_pid, max, budget_ms }) {
    look = undefined;
    const until = Date.now() + budget_ms;
    const area = await displayAt(on_display);
    const [controls, window] = await Promise.all([opening, screen.frontOn(area, exclude_pid)]);
    if (!window) return { elements: [], window: '', process: '', hwnd: '' };
    const isCovered = await screen.coverOf(window.id);
    const isReachable = (bounds: Bounds) => {
      const { fx, fy } = fractions(centreOf(bounds), area);
      return fx >= 0 && fx < 1 && fy >= 0 && fy < 1 && !isCovered(centreOf(bounds));
    };
    const found = (await controls?.list(window, { max, until }, isReachable)) ?? [];
    look = { snapshot, window: window.id, controls: found };
    const elements = found.map(({ type, name, bounds, isPassword }, i) => ({
      i,
      type,
      name,
      ...fractions(centreOf(bounds), area),
      fw: bounds.width / area.width,
      fh: bounds.height / area.height,
      password: isPassword,
    }));
    return { elements, ...(await tellOf(window)) };
  },
  async ui_locate({ snapshot, index }) {
    if (look?.snapshot !== snapshot) return { stale: true };
    const control = look.controls[index];
    const controls = await opening;
    const now = control && (await controls?.findAgain(control));
    if (!now) return { gone: true, why: 'gone' };
    const middle = centreOf(now.bounds);
    const displays = await screen.displays();
    const at = displays.findIndex(
      ({ x, y, width, height }) =>
        middle.x >= x && middle.x < x + width && middle.y >= y && middle.y < y + height,
    );
    const area = displays[at];
    if (!area || now.bounds.width <= 1) return { gone: true, why: 'off the screen' };
    if ((await screen.coverOf(look.window))(middle)) return { gone: true, why: 'covered by another window' };
    return { found: true, name: now.name, type: now.type, ...fractions(middle, area), display: at };
  },
};

async function answer(line: string) {
  let id: string | undefined;
  try {
    const request = JSON.parse(line) as Request;
    ({ id } = request);
    const run = Object.hasOwn(answers, request.op) ? answers[request.op] : undefined;
    if (!run) throw new Error(`unknown request: ${request.op}`);
    here.begin(request.window);
    say({ id, ok: true, ...(await run(request)) });
  } catch (failure) {
    if (failure instanceof WindowChanged)
      return say({ id, ok: true, window_changed: true, characters: failure.typed });
    say({ id, ok: false, error: failure instanceof Error ? failure.message : String(failure) });
  }
}

const say = (reply: object) => process.stdout.write(`${JSON.stringify(reply)}\n`);

async function leave() {
  if (isLeaving) return;
  isLeaving = true;
  keyboard.leave();
  for (const button of buttonsDown) turnButton(button, false);
  await X.sync().catch(() => {});
  process.exit();
}
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => void leave());

let last: Promise<unknown> = Promise.resolve();
createInterface(process.stdin)
  .on('line', (line) => (last = last.then(() => answer(line))))
  .on('close', () => void leave()); // the app's end closes this input
process.stdout.on('error', () => void leave());
say({ ready: true });
