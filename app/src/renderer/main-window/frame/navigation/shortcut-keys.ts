// Which shortcut a key press is, on any keyboard.

export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey'>;

const SIGN_KEYS: Record<string, string> = { Comma: ',', Slash: '/', Backslash: '\\' };
const ARROWS: Record<string, string> = { ArrowDown: '↓', ArrowUp: '↑' };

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
function keyName({ key, code }: KeyPress) {
  if (/^[a-z,/\\=+-]$/i.test(key)) return key.toUpperCase();
  return /^(?:Key|Digit)(.)$/.exec(code)?.[1] ?? SIGN_KEYS[code] ?? key;
}
