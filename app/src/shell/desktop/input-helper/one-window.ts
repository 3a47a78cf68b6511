// Keeps an agent's input in one window: if the owner switches to another, the rest of a text mustn't be typed there.
import type { Point } from '../../types.ts';
import { ask, type Display } from '../x11.ts';

const [NOWHERE, UNDER_POINTER] = [0, 1];

export class WindowChanged extends Error {
  /** The number of characters that were typed before the window changed. */
  typed = 0;
}

export function openOneWindow({ X, root }: Display) {
  /** The windows that got keys and clicks when the present request began, as the ids of their outer frames. */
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
    /** Whether a click at this place would reach the window, and not a menu above it. */
    gets: async (window: number, place: Point) => (await frameOf(window)) === (await frameAt(place)),
    /** Starts a new request. `window` is the front window that the agent has seen. */
    begin(window = '') {
      [keyboardAt, pointerAt, known] = [undefined, undefined, window];
      last.focus = -1;
    },
    async keepKeyboard() {
      const now = await frameWithKeyboard();
      keyboardAt ??= known ? await frameOf(Number(known)).catch(() => -1) : now;
      if (now !== keyboardAt) throw new WindowChanged();
    },
    /** Throws if the window at this place, or else under the pointer, has changed since the request began. */
    async keepPointer(place?: Point) {
      const now = await frameAt(place ?? (await pointer()));
      pointerAt ??= now;
      if (now !== pointerAt) throw new WindowChanged();
    },
  };
}
