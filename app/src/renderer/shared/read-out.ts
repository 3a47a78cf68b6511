declare global {
  interface Document {
    ariaNotify?(words: string): void;
  }
}

/** Makes a screen reader say something that happened by itself, without moving the focus. */
export function readOut(words: string) {
  document.ariaNotify?.(words);
}
