import { afterEach, expect, test, vi } from 'vitest';
import { startClickGuard } from './presses.ts';

afterEach(() => void vi.unstubAllGlobals());

/** A page with a text box and a dialog's button. `press` returns whether the key reaches the focused one. */
function page() {
  const heard: Record<string, (event: unknown) => void> = {};
  vi.stubGlobal('window', {
    addEventListener: (name: string, hear: (event: unknown) => void) => (heard[name] = hear),
  });
  const dialog = { contains: () => false };
  const box = { closest: () => null, matches: (selector: string) => selector.includes('textarea') };
  const button = { closest: () => dialog, matches: () => false };
  startClickGuard();
  return {
    ...{ box, button },
    press(key: string, target: object, timeStamp: number, more = {}) {
      const preventDefault = vi.fn();
      const event = { key, target, timeStamp, isTrusted: true, preventDefault, ...more };
      heard['keydown']!({ ...event, stopImmediatePropagation() {} });
      return !preventDefault.mock.calls.length;
    },
    click: (target: object) => heard['mousedown']!({ detail: 1, target }),
  };
}

test('a dialog that opens while the owner is writing isn’t answered by the rest of the text', () => {
  const { box, button, press, click } = page();
  press('H', box, 0);
  expect([press('i', button, 150), press('Enter', button, 300), press('Enter', button, 450)]).toEqual([
    false,
    false,
    false,
  ]);
  expect(press('Enter', button, 1000)).toBe(true);

  // dialogs that the owner has opened get their keys at once
  press('a', box, 2000);
  press('k', box, 2050, { ctrlKey: true });
  expect(press('Enter', button, 2100)).toBe(true);
  press('a', box, 3000);
  click(button);
  expect(press('Enter', button, 3100)).toBe(true);
  press('a', box, 4000);
  expect(press('b', button, 4050, { isTrusted: false })).toBe(true);
  expect(press('Enter', button, 4100)).toBe(true);
});
