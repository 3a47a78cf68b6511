// Requests to the X11 window manager, such as hiding a window. Await each call before the next one for the same window.
import type { XEvent } from 'x11';
import { readNumbers, readProperty, type Display } from './x11.ts';

const add = 1;
// claims to be a desktop's window switcher ("pager"), since window managers ignore some requests of normal programs
const asPager = 2;
const propertyChange = 0x400000;
const newWindows = 0x80000;
const toWindowManager = 0x180000; // the event mask that reaches the window manager

/** Finds a window's X11 id, which the browser doesn't tell, by a unique title that `setTitle` sets for a moment. */
export async function findWindow(
  display: Display,
  setTitle: (title: string) => Promise<unknown>,
): Promise<number> {
  const { root, atoms } = display;
  const mark = `window-${Math.random()}`;
  await setTitle(mark);
  // tries for half a minute, since the window manager may be busy after a login
  for (let attempt = 0; attempt < 240; attempt++) {
    const windows = await readNumbers(display, root, atoms._NET_CLIENT_LIST);
    const titles = await Promise.all(
      windows.map((id) => readProperty(display, id, atoms._NET_WM_NAME).catch(() => '')), // the window may be closing
    );
    const found = windows[titles.findIndex((title) => title.toString().includes(mark))];
    if (found !== undefined) return found;
    await new Promise((resolve) => setTimeout(resolve, 10 + attempt));
  }
  throw new Error('The window manager does not list the window');
}

const [wmClass, wmHints] = [67, 35];
/** Which of the fields that follow are set, then: takes the keyboard, and begins minimised. */
const beginsMinimised = [3, 1, 3, 0, 0, 0, 0, 0, 0];
const noHints = beginsMinimised.map(() => 0);

/**
 * Lets the app's window that `make` creates begin minimised, until `hideWindow` is called with `nextStates`. The browser
 * shows also a minimised window at first: white, and over the whole screen if the main window is maximised.
 */
export async function makeMinimised<Made>(display: Display, make: () => Promise<Made>): Promise<Made> {
  const { X, root } = display;
  async function hear({ name, wid = 0 }: XEvent) {
    if (name === 'CreateNotify' && (await isOfApp(display, wid)))
      X.ChangeProperty(0, wid, wmHints, wmHints, 32, beginsMinimised);
  }
  X.on('event', hear);
  X.ChangeWindowAttributes(root, { eventMask: propertyChange | newWindows });
  try {
    return await make();
  } finally {
    X.off('event', hear);
    X.ChangeWindowAttributes(root, { eventMask: propertyChange });
  }
}

/** Whether a new window has the name that the browser gives to the windows of installed apps. */
async function isOfApp(display: Display, id: number): Promise<boolean> {
  // the name is set a moment after the window was created; some windows never get one
  for (let attempt = 0; attempt < 20; attempt++) {
    const name = await readProperty(display, id, wmClass).catch(() => 'closed');
    if (name.length) return name.toString().startsWith('crx_');
  }
  return false;
}

/** Calls `tell` with the id of the focused window, now and after each change; 0 if none has the focus. */
export function followActiveWindow(display: Display, tell: (id: number) => void) {
  const { X, root, atoms } = display;
  const read = () =>
    readNumbers(display, root, atoms._NET_ACTIVE_WINDOW).then(
      ([id = 0]) => tell(id),
      () => {}, // the display has gone
    );
  X.ChangeWindowAttributes(root, { eventMask: propertyChange });
  X.on('event', ({ name, atom }) => {
    if (name === 'PropertyNotify' && atom === atoms._NET_ACTIVE_WINDOW) void read();
  });
  void read();
}

/** Sets the window's title until the browser changes it. */
export function setTitle({ X, atoms }: Display, id: number, title: string) {
  X.ChangeProperty(0, id, atoms._NET_WM_NAME, atoms.UTF8_STRING, 8, Buffer.from(title));
}

/** Makes a window ask for attention without taking the focus, until the window gets the focus. */
export function flashWindow({ X, root, atoms }: Display, id: number) {
  X.SendClientMessage(root, id, atoms._NET_WM_STATE, 32, [
    add,
    atoms._NET_WM_STATE_DEMANDS_ATTENTION,
    0,
    asPager,
  ]);
}

/** Gives an unframed window the title bar of the desktop. */
export function addTitleBar({ X, atoms }: Display, id: number) {
  const onlyDecorations = 2;
  const hints = atoms._MOTIF_WM_HINTS; // the property's type is its own name
  X.ChangeProperty(0, id, hints, hints, 32, [onlyDecorations, 0, 1, 0, 0]);
}

export function setParent({ X }: Display, id: number, parent: number) {
  const [transientFor, window] = [68, 33];
  X.ChangeProperty(0, id, transientFor, window, 32, [parent]);
}

export async function setSmallestSize(display: Display, id: number, width: number, height: number) {
  const [normalHints, sizeHints] = [40, 41];
  const hints = await readNumbers(display, id, normalHints);
  const hasSmallestSize = 16;
  const values = Array.from({ length: 18 }, (_, at) => hints[at] ?? 0);
  values.splice(0, 1, (values[0] ?? 0) | hasSmallestSize);
  values.splice(5, 2, width, height);
  display.X.ChangeProperty(0, id, normalHints, sizeHints, 32, values);
}

/** Maps the ids of hidden windows to their states, such as "maximised", which the window manager forgets. */
const kept = new Map<number, number[]>();

type State = keyof Display['atoms'];

export const panelStates: State[] = ['_NET_WM_STATE_ABOVE', '_NET_WM_STATE_SKIP_TASKBAR'];

/**
 * Hides a window, also from the taskbar. Its pages still count as visible for the browser. When shown again, it has
 * `nextStates`, or else its old states.
 */
export async function hideWindow(display: Display, id: number, nextStates?: State[]) {
  const { X, root, atoms } = display;
  const asked = readNumbers(display, id, atoms._NET_WM_STATE).catch(() => []);
  X.UnmapWindow(id);
  // needed for a minimised window, which is unmapped already but still on the taskbar
  X.SendEvent(root, false, toWindowManager, { name: 'UnmapNotify', event: root, wid: id });
  const lasting = [
    atoms._NET_WM_STATE_ABOVE,
    atoms._NET_WM_STATE_SKIP_TASKBAR,
    atoms._NET_WM_STATE_MAXIMIZED_HORZ,
    atoms._NET_WM_STATE_MAXIMIZED_VERT,
  ];
  const states =
    nextStates?.map((name) => atoms[name]) ?? (await asked).filter((state) => lasting.includes(state));
  if (states.length) kept.set(id, states);
  if (nextStates) X.ChangeProperty(0, id, wmHints, wmHints, 32, noHints);
  // waits, because the window manager could otherwise delete the states that the next call sets
  await untilListed(display, id, false);
}

/** Shows a hidden, minimised or covered window. */
export async function showWindow(display: Display, id: number, { focus = true } = {}) {
  const { X, root, atoms } = display;
  const [atom, cardinal] = [4, 6];
  const states = kept.get(id);
  kept.delete(id);
  if (states) X.ChangeProperty(0, id, atoms._NET_WM_STATE, atom, 32, states);
  if (!focus) X.ChangeProperty(0, id, atoms._NET_WM_USER_TIME, cardinal, 32, [0]);
  X.MapWindow(id);
  if (focus) X.SendClientMessage(root, id, atoms._NET_ACTIVE_WINDOW, 32, [asPager]);
  // waits, because a window that is hidden again too early could otherwise stay hidden for ever
  await untilListed(display, id, true);
}

/** Waits, for at most about a second, until the window manager lists the window, or no longer does. */
async function untilListed(display: Display, id: number, isListed: boolean) {
  for (let attempt = 0; attempt < 200; attempt++) {
    const windows = await readNumbers(display, display.root, display.atoms._NET_CLIENT_LIST);
    if (windows.includes(id) === isListed) return;
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
}
