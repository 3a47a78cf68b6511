import { expect, test } from 'vitest';
import { Session, type Connection } from './browser/pipe.ts';
import type { Display } from './desktop/x11.ts';
import { makeBrowserWindow, type WindowNews } from './new-window.ts';
import { makeWindowPlace } from './window-place.ts';

const news = { ready() {}, closed() {} } as unknown as WindowNews;
const wanted = {
  ...{ scripts: [], desktop: null, displays: [], title: 'Window', isPanel: false, takesKeyboard: true },
  place: makeWindowPlace({ width: 800, height: 600 }),
  parent: () => undefined,
};

test('the wait for its page ends when the owner closes it', async () => {
  const page: Session = new Session(({ method }) => {
    if (method === 'Page.enable') setImmediate(() => page.receive('Inspector.detached', {}));
    return Promise.resolve({});
  });
  const browser = new Session(() => Promise.resolve({ targetId: 'window', windowId: 1 }));
  const connection = { browser, attach: () => Promise.resolve(page) } as unknown as Connection;
  let closed = 0;
  const made = makeBrowserWindow({ ...wanted, connection }, { ...news, closed: () => closed++ });
  await expect(made).rejects.toThrow('closed');
  expect(closed).toBe(1);
});

test('one that the window manager never lists is closed, or it would stand there half made', async () => {
  const asked: unknown[] = [];
  const session = new Session(({ method }) => {
    asked.push(method);
    const payload = JSON.stringify({ event: 'ready', canHoldViews: true });
    if (method === 'Page.enable') session.receive('Runtime.bindingCalled', { name: 'shellEvent', payload });
    return Promise.resolve({ targetId: 'window', windowId: 1, result: { value: true } });
  });
  const connection = { browser: session, attach: () => Promise.resolve(session) } as unknown as Connection;
  const X = { on() {}, off() {}, ChangeWindowAttributes() {} };
  const desktop = { X, atoms: {} } as unknown as Display;
  await expect(makeBrowserWindow({ ...wanted, connection, desktop }, news)).rejects.toThrow();
  expect(asked.at(-1)).toBe('Target.closeTarget');
});
