// What is pressed belongs to the window in which it began. The owner may bring another one to the front at any moment, and
// the rest of a text must not land there.
import type { Point } from '../../types.ts';
import { ask, type Display } from '../x11.ts';

const [NOWHERE, UNDER_POINTER] = [0, 1];

export class WindowChanged extends Error {
  /** How many characters were typed before. */
  typed = 0;
}

export function openOneWindow({ X, root }: Display) {
  /** Where the present request began. Windows are told apart by their frames, which lie in the root. */
  let keyboardAt: number | undefined;
  let pointerAt: number | undefined;
  let known = '';
  let last = { focus: -1, frame: NOWHERE };

  async function frameOf(window: number): Promise<number> {
    for (let at = window; ;) {
      const { parent } = await ask<{ parent: number }>((answer) => X.QueryTree(at, answer));
      if (!parent || parent === root) return at;
      at = parent;
    }
  }

  async function frameAt({ x, y }: Point): Promise<number> {
    const { child } = await ask<{ child: number }>((answer) =>
      X.TranslateCoordinates(root, root, x, y, answer),
    );
    return child;
  }

  async function pointer(): Promise<Point> {
    const { rootX: x, rootY: y } = await ask<{ rootX: number; rootY: number }>((answer) =>
      X.QueryPointer(root, answer),
    );
    return { x, y };
  }

  async function frameWithKeyboard(): Promise<number> {
    const { focus } = await ask<{ focus: number }>((answer) => X.GetInputFocus(answer));
    if (focus === NOWHERE || focus === root) return NOWHERE;
    if (focus === UNDER_POINTER) return frameAt(await pointer());
    if (focus !== last.focus) last = { focus, frame: await frameOf(focus).catch(() => NOWHERE) };
    return last.frame;
  }

  return {
    /** Whether the window, and no menu or list above it, gets a click there. */
    gets: async (window: number, place: Point) => (await frameOf(window)) === (await frameAt(place)),
    /** A new request. `window` is the one that the agent knows to be in front. */
    begin(window = '') {
      [keyboardAt, pointerAt, known] = [undefined, undefined, window];
      last.focus = -1;
    },
    async keepKeyboard() {
      const now = await frameWithKeyboard();
      keyboardAt ??= known ? await frameOf(Number(known)).catch(() => -1) : now;
      if (now !== keyboardAt) throw new WindowChanged();
    },
    /** For what is pressed in a place, or else where the pointer is. */
    async keepPointer(place?: Point) {
      const now = await frameAt(place ?? (await pointer()));
      pointerAt ??= now;
      if (now !== pointerAt) throw new WindowChanged();
    },
  };
}
