/** The key belongs to an input method that is putting a word together. Some only tell by the code 229. */
export function isComposing(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === 229;
}
