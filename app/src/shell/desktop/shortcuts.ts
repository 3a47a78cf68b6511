// Global shortcuts on X11, which work in every program.
import x11, { type XEvent } from 'x11';
import type { Shortcuts } from '../types.ts';
import { ask, type Display } from './x11.ts';

const modifierBits = { Shift: 1, Control: 4, Alt: 8, Meta: 64 };
const anyModifier = 1 | 4 | 8 | 64;
// X11 counts Caps Lock and Num Lock as part of a key combination, so a shortcut is registered with and without them
const lockKeys = [0, 2, 16, 18];

interface Grab {
  key: number;
  modifiers: number;
  run(): void;
}

export async function openShortcuts({ X, root, server }: Display): Promise<Shortcuts> {
  const { min_keycode: first, max_keycode: last } = server;
  const keyboard = await ask<number[][]>((answer) => X.GetKeyboardMapping(first, last - first + 1, answer));
  let grabs: Grab[] = [];
  let released: XEvent | null = null;

  X.on('event', (event) => {
    if (event.name === 'KeyRelease') released = event;
    if (event.name !== 'KeyPress') return;
    // a key that is held down repeats with a release and a press at the same time
    if (released?.keycode === event.keycode && released.time === event.time) return;
    const modifiers = event.buttons & anyModifier;
    for (const grab of grabs) if (grab.key === event.keycode && grab.modifiers === modifiers) grab.run();
  });

  const release = ({ key, modifiers }: Grab) => {
    for (const lock of lockKeys) X.UngrabKey(root, key, modifiers | lock);
  };
  return {
    register(keys, run) {
      const symbol = symbolOf(keys.key);
      const row = keyboard.findIndex((symbols) => symbols.includes(symbol));
      if (row < 0) return; // this keyboard has no such key
      const modifiers = keys.modifiers.reduce((bits, name) => bits | modifierBits[name], 0);
      const grab = { key: first + row, modifiers, run };
      grabs.push(grab);
      const onAnswer = (error: Error | null) => {
        if (!error || !grabs.includes(grab)) return true;
        grabs = grabs.filter((other) => other !== grab); // another program uses the keys
        release(grab);
        return true;
      };
      for (const lock of lockKeys) X.GrabKey(root, 0, modifiers | lock, grab.key, 1, 1, onAnswer);
    },
    unregisterAll() {
      grabs.forEach(release);
      grabs = [];
    },
  };
}

/** The number of a key's symbol. X11 names "space" and "a" in lower case, but "F5" in upper case. */
function symbolOf(key: string): number {
  const symbol = x11.keySyms[`XK_${key}`] ?? x11.keySyms[`XK_${key.toLowerCase()}`];
  if (!symbol) throw new Error(`There is no key named "${key}"`);
  return symbol.code;
}
