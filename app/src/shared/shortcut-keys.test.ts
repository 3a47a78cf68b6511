import { expect, test } from 'vitest';
import { keysOf } from './shortcut-keys.ts';

test.each([
  ['English', 'ctrl', 'k', 'KeyK', 'MOD+K'],
  ['Caps Lock', 'ctrl', 'N', 'KeyN', 'MOD+N'],
  ['the Command key', 'meta shift', 't', 'KeyT', 'MOD+Shift+T'],
  ['Hebrew', 'ctrl', 'ל', 'KeyK', 'MOD+K'],
  ['Hebrew, the comma', 'ctrl', 'ת', 'Comma', 'MOD+,'],
  ['Hebrew, the slash', 'ctrl', '.', 'Slash', 'MOD+/'],
  ['French, a digit', 'ctrl', 'é', 'Digit2', 'MOD+2'],
  ['German, the slash', 'ctrl shift', '/', 'Digit7', 'MOD+/'],
  ['German, the minus where the slash would be', 'ctrl', '-', 'Slash', 'MOD+-'],
  ['German, the key where the backslash would be', 'ctrl', '#', 'Backslash', 'MOD+\\'],
  ['Dvorak, undo where the slash would be', 'ctrl', 'z', 'Slash', 'MOD+Z'],
  ['Dvorak, paste where the full stop would be', 'ctrl', 'v', 'Period', 'MOD+V'],
  ['a letter typed with AltGr', 'ctrl alt', 'ł', 'KeyK', 'MOD+Alt+K'],
  ['Shift with a digit', 'ctrl shift', '!', 'Digit1', 'MOD+Shift+1'],
  ['an arrow', 'alt', 'ArrowDown', 'ArrowDown', 'Alt+↓'],
])('%s', (_name, held, key, code, keys) => {
  const is = (modifier: string) => held.includes(modifier);
  const press = {
    key,
    code,
    ctrlKey: is('ctrl'),
    metaKey: is('meta'),
    shiftKey: is('shift'),
    altKey: is('alt'),
  };
  expect(keysOf(press)).toBe(keys);
});
