import { expect, test } from 'vitest';
import { Session, type Connection } from './browser/pipe.ts';
import type { Display } from './desktop/x11.ts';
import { makeBrowserWindow, type WindowNews } from './new-window.ts';
import { makeWindowPlace } from './window-place.ts';

const news = { ready() {}, closed() {} } as unknown as WindowNews;
const wanted = {
  ...{ desktop: null, displays: [], title: 'Window', isPanel: false, takesKeyboard: true },
  place: makeWindowPlace({ width: 800, height: 600 }),
  parent: () => undefined,
};

test('one that the owner closes while its page loads is not asked for ever whether it is ready', async () => {
  let isOpen = true;
  let asked = 0;
  const page = new Session(({ method }) => {
    if (method !== 'Runtime.evaluate') return Promise.resolve({});
    if (++asked === 3) {
      isOpen = false;
      page.receive('Inspector.detached', {});
    }
    return isOpen ? Promise.resolve({ result: {} }) : Promise.reject(new Error('No such session'));
  });
  const browser = new Session(() => Promise.resolve({ targetId: 'window', windowId: 1 }));
  const connection = { browser, attach: () => Promise.resolve(page) } as unknown as Connection;
  let closed = 0;
  const made = makeBrowserWindow({ ...wanted, connection }, { ...news, closed: () => closed++ });
  await expect(made).rejects.toThrow('closed');
  expect([asked, closed]).toEqual([3, 1]);
});

test('one that the window manager never lists is closed, or it would stand there half made', async () => {
  const asked: unknown[] = [];
  const session = new Session(({ method }) => {
    asked.push(method);
    return Promise.resolve({ targetId: 'window', windowId: 1, result: { value: true } });
  });
  const connection = { browser: session, attach: () => Promise.resolve(session) } as unknown as Connection;
  const desktop = { atoms: {} } as Display;
  await expect(makeBrowserWindow({ ...wanted, connection, desktop }, news)).rejects.toThrow();
  expect(asked.at(-1)).toBe('Target.closeTarget');
});
