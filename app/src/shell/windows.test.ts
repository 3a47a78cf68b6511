import { expect, test, vi } from 'vitest';
import { Session, type Connection } from './browser/pipe.ts';
import { openWindow, type WindowGround } from './windows.ts';

test('one that the owner has brought back by the taskbar can be minimised again', async () => {
  const states: unknown[] = [];
  const answer = { targetId: 'window', windowId: 1, result: { value: true } };
  const session = new Session(({ method, params }) => {
    if (method === 'Browser.setWindowBounds') states.push(Object(params).bounds.windowState);
    return Promise.resolve(answer);
  });
  const connection = { browser: session, attach: () => Promise.resolve(session) } as unknown as Connection;
  const ground = { connection, display: null, screens: { displays: () => [] } } as unknown as WindowGround;
  const window = openWindow(ground, { title: 'Window', width: 800, height: 600, page: 'main-window' }, () => {});
  window.minimise();
  window.minimise();
  await vi.waitFor(() => expect(states).toEqual(['minimized', 'minimized']));
});
