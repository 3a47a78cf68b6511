// Real input of keyboard and mouse through the X server, and the windows that the window manager knows.
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { ask, readNumbers, readProperty, type Display } from '../../app/src/shell/desktop/x11.ts';

const run = promisify(execFile);

/** Runs xdotool on the display that DISPLAY names. */
export async function xdotool(...words: (string | number)[]): Promise<string> {
  return (await run('xdotool', words.map(String))).stdout.trim();
}

const spareKeys = { first: 200, count: 55 };
const lentKeys = new Map<string, number>();

/** Types a text. Letters that the keyboard lacks stay on a spare key: `xdotool` alone removes them too soon. */
export async function typeText({ X, root }: Display, text: string) {
  for (const [part, ascii] of text.matchAll(/(\p{ASCII}+)|./gsu)) {
    if (ascii) {
      await xdotool('type', '--delay', 20, '--', ascii);
      continue;
    }
    if (!lentKeys.has(part)) {
      if (lentKeys.size === spareKeys.count) lentKeys.clear();
      const key = spareKeys.first + lentKeys.size;
      const symbol = 0x1000000 + part.codePointAt(0)!;
      lentKeys.set(part, key);
      X.ChangeKeyboardMapping(key, 2, [symbol, symbol]);
      await ask((answer) => X.GetGeometry(root, answer)); // the server answers this only after the key has changed
      // the browser reads the keys anew only when a whole keyboard is announced
      await run('xkbcomp', ['-w', '0', process.env['DISPLAY']!, process.env['DISPLAY']!]);
    }
    await xdotool('key', lentKeys.get(part)!);
  }
}

/** The visible windows, the top one last. */
export async function stackedWindows(display: Display) {
  const { X, root, atoms } = display;
  const stacking = await ask<number>((answer) => X.InternAtom(false, '_NET_CLIENT_LIST_STACKING', answer));
  const [focused] = await readNumbers(display, root, atoms._NET_ACTIVE_WINDOW);
  async function describe(id: number) {
    const { width, height } = await ask<{ width: number; height: number }>((answer) =>
      X.GetGeometry(id, answer),
    );
    const { destX: x, destY: y } = await ask<{ destX: number; destY: number }>((answer) =>
      X.TranslateCoordinates(id, root, 0, 0, answer),
    );
    const title = (await readProperty(display, id, atoms._NET_WM_NAME)).toString();
    return { id, title, x, y, width, height, focused: id === focused };
  }
  const found = await Promise.allSettled((await readNumbers(display, root, stacking)).map(describe));
  return found.flatMap((one) => (one.status === 'fulfilled' ? [one.value] : [])); // a window may be closing just now
}
