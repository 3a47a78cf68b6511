import { afterEach, expect, test, vi } from 'vitest';
import { startClickGuard } from './presses.ts';

afterEach(() => void vi.unstubAllGlobals());

/** A page with a text box and a dialog's button. `press` returns whether a key reaches the focused element. */
function page() {
  const heard: Record<string, (event: unknown) => void> = {};
  vi.stubGlobal('window', {
    addEventListener: (name: string, hear: (event: unknown) => void) => (heard[name] = hear),
  });
  const dialog = { localName: 'dialog', contains: (one: object) => one === button };
  const box = { closest: () => null, matches: (selector: string) => selector.includes('textarea') };
  const button = { matches: () => false };
  startClickGuard();
  return {
    ...{ box, button },
    open: (timeStamp: number) => heard['beforetoggle']!({ target: dialog, newState: 'open', timeStamp }),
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
  const { box, button, open, press, click } = page();
  press('H', box, 0);
  open(900); // also if the owner writes slowly
  expect([press('i', button, 1000), press('Enter', button, 1300), press('Enter', button, 1700)]).toEqual([
    false,
    false,
    false,
  ]);
  expect(press('Enter', button, 2300)).toBe(true);

  // dialogs that the owner has opened get their keys at once
  press('a', box, 3000);
  press('k', box, 3050, { ctrlKey: true });
  open(3060);
  expect(press('Enter', button, 3100)).toBe(true);
  press('a', box, 4000);
  click(button);
  open(4010);
  expect(press('Enter', button, 4100)).toBe(true);

  // keys that were held back until the dialog had loaded are pressed there by a script
  press('a', box, 5000);
  open(5010);
  expect(press('b', button, 5050, { isTrusted: false })).toBe(true);
  expect(press('Enter', button, 5100)).toBe(true);
});
