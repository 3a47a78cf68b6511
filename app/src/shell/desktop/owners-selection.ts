// What the owner has selected is theirs to paste with the middle mouse button. The browser offers in its stead what keys
// and clicks select in any of its pages, also when an agent gives them: then the owner's is put back.
import { setTimeout as pause } from 'node:timers/promises';
import type { XEvent } from 'x11';
import { inTime } from '../../foundation/in-time.ts';
import { ask, readProperty, type Display } from './x11.ts';

/** Names that every X server has from the start. */
const [PRIMARY, ATOM, STRING] = [1, 4, 31];
/** What doesn't fit into one answer isn't kept. */
const MOST_BYTES = 200_000;
/** A program that doesn't answer holds nobody up for longer. */
const READ_WITHIN_MS = 300;
/** The browser hears of a selection a moment after its page. */
const SELECTED_WITHIN_MS = 150;
/** Of a page that hangs. */
const TURN_MS = 2000;

const keepers = new WeakMap<Display, ReturnType<typeof makeKeeper>>();

/** `browserWindow` is any window of the browser. What `act` selects there doesn't stay the selection of the desktop. */
export async function keepSelection<Result>(
  display: Display,
  browserWindow: number,
  act: () => Promise<Result>,
): Promise<Result> {
  if (!keepers.has(display)) keepers.set(display, makeKeeper(display));
  return (await keepers.get(display)!)(browserWindow, act);
}

async function makeKeeper(display: Display) {
  const { X, root, atoms, server } = display;
  const [targets, read] = await Promise.all(
    ['TARGETS', 'QV_SELECTION'].map((name) => ask<number>((answer) => X.InternAtom(false, name, answer))),
  );
  const own = X.AllocID();
  X.CreateWindow(own, root, 0, 0, 1, 1);
  let kept: Buffer = Buffer.alloc(0);
  let answered: (property: number) => void = () => {};
  let last = Promise.resolve();

  X.on('event', (event) => {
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
    const isBrowsers = ((now ^ browserWindow) & ~server.resource_mask) === 0;
    if (!isBrowsers) return;
    if (now === before.from && (await look()).text?.equals(before.text ?? Buffer.alloc(0))) return;
    if (before.text) kept = before.text;
    X.SetSelectionOwner(before.text ? own : 0, PRIMARY, 0);
  }

  return async <Result>(browserWindow: number, act: () => Promise<Result>): Promise<Result> => {
    const turn = last;
    let done = () => {};
    last = new Promise((resolve) => (done = resolve));
    await turn;
    const before = await look().catch(() => undefined);
    const acting = act();
    const over = acting.then(
      () => pause(SELECTED_WITHIN_MS),
      () => {},
    );
    void inTime(TURN_MS, over)
      .then(() => before && putBack(before, browserWindow))
      .catch(() => {}) // the display is gone
      .finally(done);
    return acting;
  };
}

const latin = (text: Buffer) => Buffer.from(text.toString(), 'latin1');
