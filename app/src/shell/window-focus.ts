// Whether a window has the keyboard, by what its documents and the desktop tell.

/** Between two documents of one window the focus is nowhere for a moment. */
const betweenDocumentsMs = 50;

export function makeWindowFocus(window: { isShown(): boolean; focused(): void; blurred(): void }) {
  let isHere = false;
  let leaving: NodeJS.Timeout | undefined;

  const focus = {
    isHere: () => isHere,
    /** What is told of it. A hidden window has none, whatever its documents believe. */
    note(now: boolean) {
      clearTimeout(leaving);
      if (now === isHere || (now && !window.isShown())) return;
      if (!now) {
        leaving = setTimeout(focus.lose, betweenDocumentsMs);
        return;
      }
      isHere = true;
      window.focused();
    },
    /** It is known to be elsewhere. */
    lose() {
      if (focus.forget()) window.blurred();
    },
    /** The window is gone, so nobody is told. Whether it had the focus. */
    forget() {
      clearTimeout(leaving);
      const wasHere = isHere;
      isHere = false;
      return wasHere;
    },
  };
  return focus;
}
