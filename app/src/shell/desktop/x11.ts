// The connection to the X11 display.
import type { XClient, XDisplay } from 'x11';

const atomNames = [
  'WM_CHANGE_STATE',
  'UTF8_STRING',
  '_MOTIF_WM_HINTS',
  '_NET_ACTIVE_WINDOW',
  '_NET_CLIENT_LIST',
  '_NET_WM_NAME',
  '_NET_WM_STATE',
  '_NET_WM_STATE_ABOVE',
  '_NET_WM_STATE_DEMANDS_ATTENTION',
  '_NET_WM_STATE_MAXIMIZED_HORZ',
  '_NET_WM_STATE_MAXIMIZED_VERT',
  '_NET_WM_STATE_SKIP_TASKBAR',
  '_NET_WM_USER_TIME',
] as const;
type Atoms = Record<(typeof atomNames)[number], number>;

export interface Display {
  X: XClient;
  server: XDisplay;
  root: number;
  atoms: Atoms;
}

/** Connects to the X11 display. Null if there is none (Wayland without XWayland, headless). */
export async function connectDisplay(): Promise<Display | null> {
  if (!process.env.DISPLAY) return null;
  const { default: x11 } = await import('x11');
  const server = await new Promise<XDisplay | null>((resolve) => {
    const client = x11.createClient((error, display) => resolve(error ? null : display));
    // this listener stays: requests fail when a window was just closed, which would otherwise end the process
    client.on('error', () => resolve(null));
  }).catch(() => null);
  if (!server) return null;

  const X = server.client;
  const atoms = await Promise.all(
    atomNames.map((name) => ask<number>((answer) => X.InternAtom(false, name, answer))),
  );
  return {
    X,
    server,
    root: server.screen[0].root,
    atoms: Object.fromEntries(atomNames.map((name, at) => [name, atoms[at]])) as Atoms,
  };
}

export function ask<Value>(
  call: (answer: (error: Error | null, value: Value) => void) => void,
): Promise<Value> {
  return new Promise((resolve, reject) => {
    call((error, value) => (error ? reject(error) : resolve(value)));
  });
}

export async function readProperty({ X }: Display, window: number, name: number): Promise<Buffer> {
  return (await ask<{ data: Buffer }>((answer) => X.GetProperty(0, window, name, 0, 0, 1_000_000, answer)))
    .data;
}

/** Reads a property that contains a list of numbers, such as the ids of windows. */
export async function readNumbers(display: Display, window: number, name: number): Promise<number[]> {
  const data = await readProperty(display, window, name);
  return Array.from({ length: data.length / 4 }, (_, at) => data.readUInt32LE(4 * at));
}
