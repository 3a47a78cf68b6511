/** The key belongs to an input method that is putting a word together. Some only tell by the code 229. */
export function isComposing(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === 229;
}

const SIGN_KEYS: Record<string, string> = { Comma: ',', Slash: '/', Backslash: '\\' };

/**
 * By the character, so that a rearranged Latin keyboard means what it types. Where that is none a shortcut could have,
 * as on a Hebrew keyboard, by the key's place.
 */
export function keyName({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  if (/^[a-z,/\\=+-]$/i.test(key)) return key.toUpperCase();
  return /^(?:Key|Digit)(.)$/.exec(code)?.[1] ?? SIGN_KEYS[code] ?? key;
}

const IS_MAC = /^Mac/.test(globalThis.navigator?.platform ?? '');

/** Every text names the keys of most keyboards. */
export const withKeysHere = (text: string) => (IS_MAC ? text.replaceAll('Ctrl', 'Cmd') : text);
