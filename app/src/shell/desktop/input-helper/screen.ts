// Reads the displays and windows on X11, in the screen's pixels.
import { readFile } from 'node:fs/promises';
import type { XRandr } from 'x11';
import type { Size } from '../../picture-size.ts';
import type { Bounds, Point } from '../../types.ts';
import { ask, readNumbers, readProperty, type Display } from '../x11.ts';

export interface ScreenWindow {
  id: number;
  title: string;
  pid: number;
}

interface PlacedWindow extends ScreenWindow {
  bounds: Bounds;
  /** False for the desktop itself and its panels. */
  isProgram: boolean;
}

export async function openScreen(display: Display) {
  const { X, root, atoms } = display;
  const atom = (name: string) => ask<number>((answer) => X.InternAtom(false, name, answer));
  const [stacking, pidName, hidden, type, bar, desktop] = (await Promise.all(
    [
      '_NET_CLIENT_LIST_STACKING',
      '_NET_WM_PID',
      '_NET_WM_STATE_HIDDEN',
      '_NET_WM_WINDOW_TYPE',
      '_NET_WM_WINDOW_TYPE_DOCK',
      '_NET_WM_WINDOW_TYPE_DESKTOP',
    ].map(atom),
  )) as [number, number, number, number, number, number];
  const randr = await ask<XRandr>((answer) => X.require('randr', answer)).catch(() => null);

  /** The displays, sorted from left to right, then from top to bottom, as the app numbers them. */
  async function displays(): Promise<Bounds[]> {
    const whole = async () => {
      const { width, height } = await ask<Size>((answer) => X.GetGeometry(root, answer));
      return [{ x: 0, y: 0, width, height }];
    };
    if (!randr) return whole();
    const { crtcs, config_timestamp } = await ask<{ crtcs: number[]; config_timestamp: number }>((answer) =>
      randr.GetScreenResourcesCurrent(root, answer),
    );
    const parts = await Promise.all(
      crtcs.map((one) =>
        ask<Bounds & { mode: number }>((answer) => randr.GetCrtcInfo(one, config_timestamp, answer)),
      ),
    );
    const lit = parts.filter(({ mode, width }) => mode && width);
    return lit.length ? lit.sort((one, other) => one.x - other.x || one.y - other.y) : whole();
  }

  async function describe(id: number): Promise<ScreenWindow> {
    const [title, [pid = 0]] = await Promise.all([
      readProperty(display, id, atoms._NET_WM_NAME),
      readNumbers(display, id, pidName),
    ]);
    return { id, title: title.toString(), pid };
  }

  async function place(id: number): Promise<PlacedWindow | null> {
    const [window, size, corner, states, types] = await Promise.all([
      describe(id),
      ask<Size>((answer) => X.GetGeometry(id, answer)),
      ask<{ destX: number; destY: number }>((answer) => X.TranslateCoordinates(id, root, 0, 0, answer)),
      readNumbers(display, id, atoms._NET_WM_STATE),
      readNumbers(display, id, type),
    ]);
    if (states.includes(hidden)) return null;
    const bounds = { x: corner.destX, y: corner.destY, width: size.width, height: size.height };
    return { ...window, bounds, isProgram: !types.includes(bar) && !types.includes(desktop) };
  }

  /** The visible windows, the top one first. */
  async function stacked(): Promise<PlacedWindow[]> {
    const ids = await readNumbers(display, root, stacking);
    const placed = await Promise.all(ids.reverse().map((id) => place(id).catch(() => null))); // a window may be closing
    return placed.filter((window) => window !== null);
  }

  async function active(): Promise<ScreenWindow | null> {
    const [id] = await readNumbers(display, root, atoms._NET_ACTIVE_WINDOW);
    return id ? describe(id) : null;
  }

  return {
    displays,
    active,
    /** The front window of this display. Windows of the process `exceptPid` don't count. */
    async frontOn(area: Bounds, exceptPid: number): Promise<ScreenWindow | undefined> {
      const windows = await stacked();
      const inQuestion = windows.filter(
        ({ isProgram, pid, bounds }) => isProgram && pid !== exceptPid && isInside(centreOf(bounds), area),
      );
      const focused = await active();
      return inQuestion.find(({ id }) => id === focused?.id) ?? inQuestion[0];
    },
    /** The top window at this place, which may be a panel of the desktop. */
    async at(place: Point): Promise<ScreenWindow | undefined> {
      return (await stacked()).find(({ bounds }) => isInside(place, bounds));
    },
    /** Returns a function that tells whether a point of the window `id` is covered, or the window isn't visible. */
    async coverOf(id: number): Promise<(point: Point) => boolean> {
      const windows = await stacked();
      const at = windows.findIndex((window) => window.id === id);
      const above = windows.slice(0, at);
      return (point) => at < 0 || above.some(({ bounds }) => isInside(point, bounds));
    },
  };
}

export async function processName(pid: number): Promise<string> {
  return pid ? (await readFile(`/proc/${pid}/comm`, 'utf8').catch(() => '')).trim() : '';
}

export const centreOf = ({ x, y, width, height }: Bounds): Point => ({ x: x + width / 2, y: y + height / 2 });

const isInside = ({ x, y }: Point, area: Bounds) =>
  x >= area.x && x < area.x + area.width && y >= area.y && y < area.y + area.height;
