// Keeps the owner's selected text on X11, which is pasted with the middle mouse button. When an agent selects something
// in a page, the browser replaces that text, so it is restored afterwards.
import { newest } from '../../shared/late-answers.ts';
import { setTimeout as pause } from 'node:timers/promises';
import type { XEvent, XFixes } from 'x11';
import { inTime } from '../../foundation/in-time.ts';
import { ask, readNumbers, readProperty, type Display } from './x11.ts';

/** The numbers by which X11 knows these names. */
const [PRIMARY, ATOM, STRING] = [1, 4, 31];
/** The most bytes of a selection. Longer selections aren't restored. */
const MOST_BYTES = 200_000;
/** The longest wait for the program that owns the selection. */
const READ_WITHIN_MS = 300;
/** The browser may take over the selection up to this long after an agent's key press or click. */
const SELECTED_WITHIN_MS = 150;
/** The longest wait for an agent's key press or click before the next one may start, in case a page hangs. */
const TURN_MS = 2000;

const keepers = new WeakMap<Display, ReturnType<typeof makeKeeper>>();

function keeperOf(display: Display) {
  if (!keepers.has(display)) keepers.set(display, makeKeeper(display));
  return keepers.get(display)!;
}

/**
 * Runs `act`, and then restores the owner's selected text if the browser has replaced it. `browserWindow` is any window
 * of the browser.
 */
export async function keepSelection<Result>(
  display: Display,
  browserWindow: number,
  act: () => Promise<Result>,
): Promise<Result> {
  return (await keeperOf(display)).during(browserWindow, act);
}

/** Whenever something is selected in this window, restores the owner's selected text, until `isOver` is aborted. */
export async function keepSelectionOut(display: Display, window: number, isOver: AbortSignal) {
  (await keeperOf(display)).watch(window, isOver);
}

async function makeKeeper(display: Display) {
  const { X, root, atoms, server } = display;
  const [targets, read] = await Promise.all(
    ['TARGETS', 'QV_SELECTION'].map((name) => ask<number>((answer) => X.InternAtom(false, name, answer))),
  );
  const fixes = await ask<XFixes>((answer) => X.require('fixes', answer)).catch(() => undefined);
  const own = X.AllocID();
  X.CreateWindow(own, root, 0, 0, 1, 1);
  let kept: Buffer = Buffer.alloc(0);
  let answered: (property: number) => void = () => {};
  let last = Promise.resolve();
  /** The windows that `watch` was called for. `elsewhere` is the text that was last selected outside them. */
  const watched = new Set<number>();
  let elsewhere: Awaited<ReturnType<typeof look>> | undefined;
  const beginChange = newest();

  X.on('event', (event) => {
    const isChange = event.name === 'SelectionNotify' && event.window === own && event.owner !== own;
    if (isChange && watched.size) void noteChange().catch(() => {}); // fails if the display is gone
    if (event.name === 'SelectionNotify' && event.requestor === own) answered(event.property);
    if (event.name === 'SelectionRequest' && event.owner === own) give(event);
  });

  function give({ requestor, selection, target, property: wanted, time }: XEvent) {
    const property = wanted || target;
    const isText = target === atoms.UTF8_STRING || target === STRING;
    if (target === targets)
      X.ChangeProperty(0, requestor, property, ATOM, 32, [targets, atoms.UTF8_STRING, STRING]);
    else if (isText)
      X.ChangeProperty(0, requestor, property, target, 8, target === STRING ? latin(kept) : kept);
    const event = { name: 'SelectionNotify', seq: 0, time, requestor, selection, target };
    X.SendEvent(requestor, false, 0, { ...event, property: isText || target === targets ? property : 0 });
  }

  const owner = () => ask<number>((answer) => X.GetSelectionOwner(PRIMARY, answer));

  /** Whether a window belongs to the browser: the ids of a program's windows have a common part. */
  const isBrowsers = (one: number, browserWindow: number) =>
    ((one ^ browserWindow) & ~server.resource_mask) === 0;

  async function look() {
    const from = await owner();
    if (!from) return { from };
    if (from === own) return { from, text: kept };
    const answer = new Promise<number>((resolve) => (answered = resolve));
    X.ConvertSelection(own, PRIMARY, atoms.UTF8_STRING, read!, 0);
    const property = await inTime(READ_WITHIN_MS, answer);
    const text = property ? await readProperty(display, own, property) : undefined;
    return { from, text: text && text.length <= MOST_BYTES ? text : undefined };
  }

  async function putBack(before: Awaited<ReturnType<typeof look>>, browserWindow: number) {
    const now = await owner();
    if (!isBrowsers(now, browserWindow)) return;
    if (now === before.from && (await look()).text?.equals(before.text ?? Buffer.alloc(0))) return;
    if (before.text) kept = before.text;
    X.SetSelectionOwner(before.text ? own : 0, PRIMARY, 0);
  }

  async function takeTurn(): Promise<() => void> {
    const turn = last;
    let done = () => {};
    last = new Promise((resolve) => (done = resolve));
    await turn;
    return done;
  }

  async function noteChange() {
    const isNewest = beginChange();
    const [active = 0] = elsewhere ? await readNumbers(display, root, atoms._NET_ACTIVE_WINDOW) : [];
    const done = await takeTurn();
    try {
      if (!isNewest()) return;
      if (elsewhere && watched.has(active) && isBrowsers(await owner(), active))
        await putBack(elsewhere, active);
      else elsewhere = await look();
    } finally {
      done();
    }
  }

  function watch(window: number, isOver: AbortSignal) {
    if (isOver.aborted) return;
    const listen = () => fixes?.SelectSelectionInput(own, PRIMARY, watched.size ? 1 : 0);
    watched.add(window);
    listen();
    void noteChange().catch(() => {});
    isOver.addEventListener('abort', () => {
      watched.delete(window);
      if (!watched.size) elsewhere = undefined;
      listen();
    });
  }

  async function during<Result>(browserWindow: number, act: () => Promise<Result>): Promise<Result> {
    const done = await takeTurn();
    const before = await look().catch(() => undefined);
    const acting = act();
    const over = acting.then(
      () => pause(SELECTED_WITHIN_MS),
      () => {},
    );
    void inTime(TURN_MS, over)
      .then(() => before && putBack(before, browserWindow))
      .catch(() => {}) // fails if the display is gone
      .finally(done);
    return acting;
  }

  return { during, watch };
}

const latin = (text: Buffer) => Buffer.from(text.toString(), 'latin1');
