import { beforeEach, expect, test, vi } from 'vitest';
import { Session, type Connection } from './browser/pipe.ts';
import type { Display } from './desktop/x11.ts';
import { openWindow, type WindowGround } from './windows.ts';

/** What the browser and the desktop were asked for, in order. */
const asked: unknown[] = [];
beforeEach(() => void asked.splice(0));

vi.mock('./window-frame.ts', () => {
  const ask = (what: string) => () => Promise.resolve(void asked.push(what));
  const frame = { id: 1, addTitleBar() {}, hideAfresh: async () => {}, show: ask('show'), hide: ask('hide') };
  return { findFrame: () => Promise.resolve(frame) };
});

function newWindow(display: Display | null) {
  const bounds = { windowState: 'normal' };
  const answer = { targetId: 'window', windowId: 1, bounds, result: { value: true } };
  const session = new Session(({ method, params }) => {
    const state = method === 'Browser.setWindowBounds' && Object(params).bounds.windowState;
    if (state) asked.push(state);
    const payload = JSON.stringify({ event: 'ready', canHoldViews: true });
    if (method === 'Page.enable') session.receive('Runtime.bindingCalled', { name: 'shellEvent', payload });
    return Promise.resolve(answer);
  });
  const connection = { browser: session, attach: () => Promise.resolve(session) } as unknown as Connection;
  const screens = { displays: () => [] };
  const ground = { connection, display, screens, readScript: () => '' } as unknown as WindowGround;
  return openWindow(ground, { title: 'Window', width: 800, height: 600, page: 'main-window' }, () => {});
}

test('one that the owner has brought back by the taskbar is in sight, and can be minimised again', async () => {
  const window = newWindow(null);
  window.show();
  window.minimise();
  expect(window.isVisible()).toBe(false);
  window.noteFocus(true);
  expect(window.isVisible()).toBe(true);
  window.minimise();
  await vi.waitFor(() => expect(asked).toEqual(['minimized', 'minimized']));
});

test('one that is put away and wanted again while it is made stays in sight', async () => {
  const X = { on() {}, off() {}, ChangeWindowAttributes() {} };
  const window = newWindow({ X } as unknown as Display);
  window.show();
  window.hide();
  window.show();
  window.minimise();
  await vi.waitFor(() => expect(asked).toEqual(['maximized', 'normal', 'show', 'show', 'minimized']));
});
