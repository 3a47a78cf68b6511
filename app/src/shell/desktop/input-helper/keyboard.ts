// Types text by real key presses. Characters that the keyboard lacks get ("are lent") unused keys for a while.
import { execFile } from 'node:child_process';
import { setTimeout as pause } from 'node:timers/promises';
import x11, { type XTest } from 'x11';
import { ask, type Display } from '../x11.ts';
import { WindowChanged } from './one-window.ts';

interface Stroke {
  key: number;
  withShift: boolean;
}

/** The pause between two characters, so that slow programs keep up and a stop is noticed. */
const PACE_MS = 4;
/** How long alt+tab is held. If this time is too short, the window manager waits for another key. */
const SWITCH_MS = 200;
/**
 * The wait before an agent is told that its keys are refused. If the reason is that the owner has just clicked "Stop",
 * this process is ended within that time.
 */
const STOPPED_WITHIN_MS = 500;
/** Key codes from here on don't exist on common keyboards. */
const FIRST_LENDABLE = 136;
const [SHIFT, CAPS_LOCK] = [0xffe1, 2];
const GROUP_BITS = 13; // from this bit on, the pointer's state contains the number of the active layout

const modifierNames: Record<string, string> = {
  ctrl: 'Control_L',
  control: 'Control_L',
  shift: 'Shift_L',
  alt: 'Alt_L',
  altgr: 'ISO_Level3_Shift',
  meta: 'Super_L',
  super: 'Super_L',
  win: 'Super_L',
  windows: 'Super_L',
  cmd: 'Super_L',
};

const keyNames: Record<string, string> = {
  enter: 'Return',
  esc: 'Escape',
  backspace: 'BackSpace',
  del: 'Delete',
  pageup: 'Page_Up',
  pagedown: 'Page_Down',
  arrowup: 'Up',
  arrowdown: 'Down',
  arrowleft: 'Left',
  arrowright: 'Right',
  capslock: 'Caps_Lock',
  printscreen: 'Print',
};

/** The only keys allowed while one of the app's own windows has the focus: they switch to another window. */
const NEXT_WINDOW = /^\s*alt\s*\+\s*tab\s*$/i;

/** `mayPress` rejects if the focused window must not get any keys. */
export async function openKeyboard({ X, root, server }: Display, test: XTest, mayPress: () => Promise<void>) {
  const { min_keycode: first, max_keycode: last } = server;
  const down = new Set<number>();
  let lent: { from: number; rows: number[][]; strokes: Map<number, Stroke> } | undefined;
  let isOver = false;

  /** The symbols of all keys. Each row has a plain and a shifted symbol for the first layout, then for the second. */
  const readRows = () => ask<number[][]>((answer) => X.GetKeyboardMapping(first, last - first + 1, answer));

  function turn(key: number, isDown: boolean) {
    if (isOver) return;
    test.FakeInput(isDown ? test.KeyPress : test.KeyRelease, key, 0, 0, 0, 0);
    if (isDown) down.add(key);
    else down.delete(key);
  }

  function write(from: number, rows: number[][]) {
    X.ChangeKeyboardMapping(from, rows[0]?.length ?? 1, rows.flat());
  }

  /** Assigns missing symbols to unused keys, all at once: each change makes the window manager reload the keyboard. */
  async function lend(symbols: number[], own: number[][]) {
    const spare = spareKeys(own, first);
    const from = spare[0] ?? 0;
    const before = own.slice(from - first, (spare.at(-1) ?? 0) - first + 1);
    const changed = before.map((row) => [...row]);
    const strokes = new Map<number, Stroke>();
    for (const [at, key] of spare.entries()) {
      const pair = symbols.slice(2 * at, 2 * at + 2);
      const [plain = 0, shifted = plain] = pair;
      changed[key - from] = before[0]!.map((_, column) => (column > 3 ? 0 : column % 2 ? shifted : plain));
      pair.forEach((symbol, level) => strokes.set(symbol, { key, withShift: level === 1 }));
    }
    lent = { from, rows: before, strokes };
    write(from, changed);
    await X.sync();
    await announceKeyboard();
  }

  function giveBack() {
    if (lent) write(lent.from, lent.rows);
    lent = undefined;
  }

  async function readState() {
    const [rows, { keyMask }] = await Promise.all([
      readRows(),
      ask<{ keyMask: number }>((answer) => X.QueryPointer(root, answer)),
    ]);
    const own = [...rows];
    if (lent) own.splice(lent.from - first, lent.rows.length, ...lent.rows);
    const layout = keyMask >> GROUP_BITS;
    const levels = (row: number[]) => (layout < 2 ? row.slice(2 * layout, 2 * layout + 2) : []);
    const hasOwn = (symbol: number) => own.some((row) => levels(row).includes(symbol));

    function strokeOf(symbol: number): Stroke | undefined {
      const at = own.findIndex((row) => levels(row).includes(symbol));
      const stroke =
        at < 0 ? lent?.strokes.get(symbol) : { key: first + at, withShift: levels(own[at]!)[0] !== symbol };
      const turned = stroke && keyMask & CAPS_LOCK && isPair(levels(rows[stroke.key - first]!));
      return turned ? { ...stroke, withShift: !stroke.withShift } : stroke;
    }
    const shift = first + own.findIndex((row) => row.includes(SHIFT));
    return { own, hasOwn, strokeOf, shift };
  }

  return {
    /**
     * Types a text. Characters that the keyboard lacks are given to spare keys. `taken` resolves when the program has
     * read all keys so far: only then may a spare key get another character.
     */
    async type(text: string, taken: (typed: string) => Promise<unknown>) {
      const characters = [...text.replace(/\r\n?/g, '\n')];
      for (let at = 0; at < characters.length && !isOver;) {
        let keys = await readState();
        const { missing, end } = nextPart(characters, at, keys.hasOwn, 2 * spareKeys(keys.own, first).length);
        if (end === at) throw new Error('this keyboard has no free key for the text');
        if (missing.some((symbol) => !lent?.strokes.has(symbol))) {
          if (at) await taken(characters.slice(0, at).join(''));
          if (isOver) return;
          await lend(missing, keys.own);
          keys = await readState();
        }
        for (; at < end && !isOver; at++) {
          const stroke = keys.strokeOf(symbolOf(characters[at]!))!;
          await mayPress().catch(async (failure: Error) => {
            await pause(STOPPED_WITHIN_MS);
            if (failure instanceof WindowChanged) failure.typed = at;
            if (!at || failure instanceof WindowChanged) throw failure;
            throw new Error(`${failure.message} ${at} of ${characters.length} characters were typed before.`);
          });
          if (isOver) return;
          if (stroke.withShift) turn(keys.shift, true);
          turn(stroke.key, true);
          turn(stroke.key, false);
          if (stroke.withShift) turn(keys.shift, false);
          await pause(PACE_MS);
        }
      }
      await X.sync();
    },

    /** Presses a combination such as "ctrl+shift+t". */
    async press(keys: string) {
      const names = keys
        .split('+')
        .map((name) => name.trim())
        .filter(Boolean);
      if (!names.length) throw new Error('no keys were given');
      const { own } = await readState();
      const codes = names.map((name) => {
        const symbol = symbolOfKey(name);
        const row = own.findIndex((one) => one.includes(symbol));
        if (row < 0) throw new Error(`this keyboard has no key "${name}"`);
        return first + row;
      });
      const isSwitch = NEXT_WINDOW.test(keys);
      if (!isSwitch) await mayPress();
      for (const code of codes) turn(code, true);
      await pause(isSwitch ? SWITCH_MS : 20);
      for (const code of codes.toReversed()) turn(code, false);
      await X.sync();
    },

    /** Releases all keys and restores the keyboard's symbols. */
    leave() {
      for (const key of down) turn(key, false);
      giveBack();
      isOver = true;
    },
  };
}

/** Makes programs reload the keyboard, since some ignore changes of single keys. */
function announceKeyboard() {
  const display = process.env['DISPLAY'] ?? '';
  return new Promise<void>((resolve) => {
    // `xkbcomp` may not be installed
    execFile('xkbcomp', ['-w', '0', display, display], { timeout: 3000 }, () => resolve());
  });
}

function spareKeys(rows: number[][], first: number): number[] {
  return rows.flatMap((row, at) =>
    first + at >= FIRST_LENDABLE && row.every((one) => !one) ? first + at : [],
  );
}

/** The next part of the text for which the unused keys suffice. */
function nextPart(
  characters: string[],
  start: number,
  hasOwn: (symbol: number) => boolean,
  capacity: number,
) {
  const missing = new Set<number>();
  let end = start;
  for (; end < characters.length; end++) {
    const symbol = symbolOf(characters[end]!);
    if (hasOwn(symbol) || missing.has(symbol)) continue;
    if (missing.size === capacity) break;
    missing.add(symbol);
  }
  return { missing: [...missing], end };
}

function symbolOf(character: string): number {
  if (character === '\n') return 0xff0d;
  if (character === '\t') return 0xff09;
  const code = character.codePointAt(0)!;
  return code < 0x100 ? code : 0x1000000 + code;
}

function symbolOfKey(name: string): number {
  if ([...name].length === 1) return symbolOf(name.toLowerCase());
  const lower = name.toLowerCase();
  const known = modifierNames[lower] ?? keyNames[lower];
  const candidates = [known, name, lower, lower[0]!.toUpperCase() + lower.slice(1)];
  for (const one of candidates) {
    const symbol = one && x11.keySyms[`XK_${one}`];
    if (symbol) return symbol.code;
  }
  throw new Error(`there is no key "${name}"`);
}

/** Whether the symbols are a small and a capital letter, which Caps Lock exchanges. */
function isPair(symbols: number[]): boolean {
  const [plain = '', shifted = ''] = symbols.map((symbol) => {
    const code = symbol < 0x100 ? symbol : symbol - 0x1000000;
    return code > 0 && code < 0x110000 ? String.fromCodePoint(code) : '';
  });
  return plain !== shifted && plain.toUpperCase() === shifted;
}
