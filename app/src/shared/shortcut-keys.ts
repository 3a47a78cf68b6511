// Which shortcut a key press is, on any keyboard, and those of the main window.
export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey'>;

/**
 * What the main window has a use for wherever the owner is, in the order of its sheet. The shell keeps these from every
 * other page and hands them on. Which command has them stands in `renderer/commands.ts`.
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

/** The press as the table of shortcuts writes it: "MOD+Shift+T", "Alt+↓". MOD is the Ctrl or the Command key. */
export function keysOf(press: KeyPress): string {
  const key = ARROWS[press.key] ?? keyName(press);
  const modifier = press.ctrlKey || press.metaKey;
  // some keyboards need Shift for the slash and the comma
  const shift = press.shiftKey && key !== '/' && key !== ',';
  return [modifier && 'MOD', press.altKey && 'Alt', shift && 'Shift', key].filter(Boolean).join('+');
}

/**
 * By the character, so that a rearranged Latin keyboard means what it types. Where that is none a shortcut could have,
 * as on a Hebrew keyboard, by the key's place.
 */
export function keyName({ key, code }: Pick<KeyPress, 'key' | 'code'>): string {
  if (/^[a-z,/\\=+-]$/i.test(key)) return key.toUpperCase();
  return /^(?:Key|Digit)(.)$/.exec(code)?.[1] ?? SIGN_KEYS[code] ?? key;
}

/** A part of a page may use some keys for itself while the focus is in it: `data-own-keys="MOD+K"`. */
export const isOwnKey = (target: EventTarget | null | undefined, keys: string): boolean =>
  target instanceof Element &&
  !!target.closest<HTMLElement>('[data-own-keys]')?.dataset.ownKeys?.split(' ').includes(keys);
