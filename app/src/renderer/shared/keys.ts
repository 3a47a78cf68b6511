/** The key belongs to an input method that is putting a word together. Some only tell by the code 229. */
export function isComposing(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === 229;
}

const IS_MAC = /^Mac/.test(globalThis.navigator?.platform ?? '');

/** Every text names the keys of most keyboards. */
export const withKeysHere = (text: string) => (IS_MAC ? text.replaceAll('Ctrl', 'Cmd') : text);
