/** Whether the key composes a word in an input method, as for Chinese. Some input methods only set the key code 229. */
export function isComposing(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === 229;
}

const IS_MAC = /^Mac/.test(globalThis.navigator?.platform ?? '');

/** Replaces "Ctrl" by "Cmd" on a Mac. */
export const withKeysHere = (text: string) => (IS_MAC ? text.replaceAll('Ctrl', 'Cmd') : text);
