declare global {
  interface Document {
    ariaNotify?(words: string): void;
  }
}

/** For who uses a screen reader: what has come by itself, and doesn't take the focus. */
export function readOut(words: string) {
  document.ariaNotify?.(words);
}
