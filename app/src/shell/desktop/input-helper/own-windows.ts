// Keeps agents' clicks and keys away from the app's own windows, where they could answer their own approval cards.
// Every single click and key is checked, since a window may appear at any moment.
import type { Point } from '../../types.ts';
import { ask, readNumbers, type Display } from '../x11.ts';

/** How many levels of windows are searched: the window manager frames each window, and windows contain others. */
const DEEPEST = 4;
const TRANSIENT_FOR = 68;
const [NOWHERE, UNDER_POINTER] = [0, 1];

/** `owner` is the id of the process that owns the app's windows. */
export async function openOwnWindows(display: Display, owner: number) {
  if (!owner) throw new Error('it is not known which windows are the app’s own');
  const { X, root } = display;
  const pidName = await ask<number>((answer) => X.InternAtom(false, '_NET_WM_PID', answer));

  const isOf = async (window: number) => (await readNumbers(display, window, pidName))[0] === owner;
  /** Whether a window is the app's, or a dialog that belongs to it, such as the desktop's file chooser. */
  const isOurs = async (window: number): Promise<boolean> => {
    if (await isOf(window)) return true;
    const [parent] = await readNumbers(display, window, TRANSIENT_FOR);
    return Boolean(parent && parent !== root && (await isOf(parent)));
  };
  const treeOf = (window: number) =>
    ask<{ parent: number; children: number[] }>((answer) => X.QueryTree(window, answer));

  async function holdsOurs(window: number, depth = DEEPEST): Promise<boolean> {
    if (await isOurs(window)) return true;
    if (!depth) return false;
    const { children } = await treeOf(window);
    const found = children.map((child) => holdsOurs(child, depth - 1).catch(() => false)); // a window may be closing
    return (await Promise.all(found)).includes(true);
  }

  async function isWithinOurs(window: number): Promise<boolean> {
    for (let at = window; at && at !== root; at = (await treeOf(at)).parent)
      if (await isOurs(at)) return true;
    return false;
  }

  /** Whether a click at this place would reach one of the app's windows. */
  async function isAt({ x, y }: Point): Promise<boolean> {
    const { child } = await ask<{ child: number }>((answer) =>
      X.TranslateCoordinates(root, root, x, y, answer),
    );
    return child !== 0 && holdsOurs(child);
  }

  async function isUnderPointer(): Promise<boolean> {
    const { rootX: x, rootY: y } = await ask<{ rootX: number; rootY: number }>((answer) =>
      X.QueryPointer(root, answer),
    );
    return isAt({ x, y });
  }

  async function haveKeyboard(): Promise<boolean> {
    const { focus } = await ask<{ focus: number }>((answer) => X.GetInputFocus(answer));
    if (focus === NOWHERE) return false;
    return focus === UNDER_POINTER ? isUnderPointer() : isWithinOurs(focus);
  }

  async function spare(areOurs: () => Promise<boolean>, refusal: string) {
    // checked up to three times, since a window may be closed during the check
    const found = await areOurs().catch(areOurs).catch(areOurs);
    if (found) throw new Error(refusal);
  }
  return {
    spareAt: (place: Point) => spare(() => isAt(place), refusals.pointer),
    spareUnderPointer: () => spare(isUnderPointer, refusals.pointer),
    spareKeyboard: () => spare(haveKeyboard, refusals.keyboard),
  };
}

/** Messages for the agent. */
const refusals = {
  pointer:
    'a window of Zevovozo is in that place, and only the owner may use it: nothing was done there. Use another place, or bring another program to the front with alt+tab.',
  keyboard:
    'a window of Zevovozo has the keyboard, and only the owner may use it: no key was pressed there. Click into another program’s window first, or press alt+tab.',
};
