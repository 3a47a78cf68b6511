// Which shortcut a key press is, on any keyboard.
import { keyName } from '../../../shared/keys.ts';

export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey'>;

const ARROWS: Record<string, string> = { ArrowDown: '↓', ArrowUp: '↑' };

/** The press as the table of shortcuts writes it: "MOD+Shift+T", "Alt+↓". MOD is the Ctrl or the Command key. */
export function keysOf(press: KeyPress): string {
  const key = ARROWS[press.key] ?? keyName(press);
  const modifier = press.ctrlKey || press.metaKey;
  // some keyboards need Shift for the slash and the comma
  const shift = press.shiftKey && key !== '/' && key !== ',';
  return [modifier && 'MOD', press.altKey && 'Alt', shift && 'Shift', key].filter(Boolean).join('+');
}
