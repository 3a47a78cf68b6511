import { expect, test } from 'vitest';
import { Session, type Connection } from './browser/pipe.ts';
import { makeBrowserWindow, type WindowNews } from './new-window.ts';
import { makeWindowPlace } from './window-place.ts';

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
  const made = makeBrowserWindow(
    {
      ...{ connection, desktop: null, displays: [], title: 'Window', isPanel: false, takesKeyboard: true },
      place: makeWindowPlace({ width: 800, height: 600 }),
      parent: () => undefined,
    },
    { closed: () => closed++ } as unknown as WindowNews,
  );
  await expect(made).rejects.toThrow('closed');
  expect([asked, closed]).toEqual([3, 1]);
});
