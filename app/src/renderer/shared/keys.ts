/** Whether the key composes a word in an input method, as for Chinese. Some input methods only set the key code 229. */
export function isComposing(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === 229;
}

/** For the `onkeydown` of a text field: Enter runs `send`. In a box for several lines, Shift+Enter begins a new line. */
export const onEnter = (send: () => unknown) => (event: KeyboardEvent) => {
  const beginsLine = event.shiftKey && event.target instanceof HTMLTextAreaElement;
  if (event.key !== 'Enter' || beginsLine || isComposing(event)) return;
  event.preventDefault();
  void send();
};

const IS_MAC = /^Mac/.test(globalThis.navigator?.platform ?? '');

/** Replaces "Ctrl" by "Cmd" on a Mac. */
export const withKeysHere = (text: string) => (IS_MAC ? text.replaceAll('Ctrl', 'Cmd') : text);
