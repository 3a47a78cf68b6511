// Recognises shortcuts on any keyboard layout, and lists the main window's shortcuts.
export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey'>;

/**
 * The main window's shortcuts, in the order of its help sheet. They work in every page of the window: if another page
 * has the focus, the main process sends the keys to the main window's own page. What they do is in
 * `renderer/commands.ts`. A new sign, such as ".", also needs a row in `SIGN_KEYS` and a change of `keyName`. If a
 * screen uses the same keys for itself, its `data-own-keys` must name them.
 */
export const windowKeys = [
  'MOD+N',
  'MOD+K',
  'MOD+Shift+K',
  'MOD+L',
  'MOD+Shift+T',
  'MOD+1',
  'MOD+2',
  'MOD+,',
  'MOD+/',
  'F1',
  'MOD+Shift+F',
  'Alt+↓',
  'Alt+↑',
  'MOD+\\',
] as const;
export type WindowKey = (typeof windowKeys)[number];

const ARROWS: Record<string, string> = { ArrowDown: '↓', ArrowUp: '↑' };
const SIGN_KEYS: Record<string, string> = { Comma: ',', Slash: '/', Backslash: '\\' };

/** The pressed keys as they are written in `windowKeys`: "MOD+Shift+T", "Alt+↓". MOD is the Ctrl or the Command key. */
export function keysOf(press: KeyPress): string {
  const key = ARROWS[press.key] ?? keyName(press);
  const modifier = press.ctrlKey || press.metaKey;
  // on some keyboards the slash and the comma need Shift, so Shift isn't part of their shortcuts
  const shift = press.shiftKey && key !== '/' && key !== ',';
  return [modifier && 'MOD', press.altKey && 'Alt', shift && 'Shift', key].filter(Boolean).join('+');
}

/**
 * The typed character, so that shortcuts work on any Latin keyboard. If no shortcut has this character, as on a Hebrew
 * keyboard, returns the character that an English keyboard has on the same key.
 */
export function keyName({ key, code }: Pick<KeyPress, 'key' | 'code'>): string {
  if (/^[a-z,/\\=+-]$/i.test(key)) return key.toUpperCase();
  return /^(?:Key|Digit)(.)$/.exec(code)?.[1] ?? SIGN_KEYS[code] ?? key;
}

/** Whether the focused part of a page uses these keys itself, as by `data-own-keys="MOD+K"`. */
export const isOwnKey = (target: EventTarget | null | undefined, keys: string): boolean =>
  target instanceof Element &&
  !!target.closest<HTMLElement>('[data-own-keys]')?.dataset.ownKeys?.split(' ').includes(keys);
