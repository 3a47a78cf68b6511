// Remembers whether a window has the focus, as its documents and the desktop report it.

/** Losing the focus is reported this much later, since the focus may only move to another document of the window. */
const betweenDocumentsMs = 50;

export function makeWindowFocus(window: { isShown(): boolean; focused(): void; blurred(): void }) {
  let isHere = false;
  let leaving: NodeJS.Timeout | undefined;

  const focus = {
    isHere: () => isHere,
    /** Notes whether the window has the focus, as a document or the desktop says. A hidden window can't have it. */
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
    /** Notes that another window has the focus. */
    lose() {
      if (focus.forget()) window.blurred();
    },
    /** Resets the state without an event. Returns whether the window had the focus. */
    forget() {
      clearTimeout(leaving);
      const wasHere = isHere;
      isHere = false;
      return wasHere;
    },
  };
  return focus;
}
