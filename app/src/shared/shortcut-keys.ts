// Recognises shortcuts on any keyboard layout, and lists those of the main window.
export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey'>;

/**
 * The main window's shortcuts, in the order of its help sheet. They work wherever the focus is: if another page has it,
 * the shell sends them to the main window's page instead. Their commands are in `renderer/commands.ts`. A new sign, such
 * as ".", also needs a row in `SIGN_KEYS` and its place in `keyName`. A screen that uses the same key keeps it only if
 * its `data-own-keys` names it.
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

/** The key press as in `windowKeys`: "MOD+Shift+T", "Alt+↓". MOD is the Ctrl or the Command key. */
export function keysOf(press: KeyPress): string {
  const key = ARROWS[press.key] ?? keyName(press);
  const modifier = press.ctrlKey || press.metaKey;
  // some keyboards need Shift for the slash and the comma
  const shift = press.shiftKey && key !== '/' && key !== ',';
  return [modifier && 'MOD', press.altKey && 'Alt', shift && 'Shift', key].filter(Boolean).join('+');
}

/**
 * The name of the typed character, so that it fits any Latin keyboard layout. If no shortcut can have that character,
 * as on a Hebrew keyboard, the name of the key at that position on an English one.
 */
export function keyName({ key, code }: Pick<KeyPress, 'key' | 'code'>): string {
  if (/^[a-z,/\\=+-]$/i.test(key)) return key.toUpperCase();
  return /^(?:Key|Digit)(.)$/.exec(code)?.[1] ?? SIGN_KEYS[code] ?? key;
}

/** Whether the focused part of a page uses these keys itself, which it declares by `data-own-keys="MOD+K"`. */
export const isOwnKey = (target: EventTarget | null | undefined, keys: string): boolean =>
  target instanceof Element &&
  !!target.closest<HTMLElement>('[data-own-keys]')?.dataset.ownKeys?.split(' ').includes(keys);
