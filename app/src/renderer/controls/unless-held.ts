// A list is not drawn again under the owner's hands: an open menu, a name field and a drag each hold their row.

const holds = new Set<{ element: Element }>();
const putOff = new Map<() => void, Element>();

/** Until the returned function is called. Calling it again does nothing. */
export function hold(element: Element): () => void {
  const one = { element };
  holds.add(one);
  return () => {
    // not at once: the entry that closed a menu may open a name field in the same row
    if (holds.delete(one)) queueMicrotask(catchUp);
  };
}

export const isHeld = (list: Element) => [...holds].some(({ element }) => list.contains(element));

/** Runs `redraw` now, or once when the owner lets go of the list. Hand over the same function every time. */
export function unlessHeld(list: Element, redraw: () => void) {
  if (isHeld(list)) return void putOff.set(redraw, list);
  putOff.delete(redraw);
  redraw();
}

function catchUp() {
  for (const [redraw, list] of [...putOff]) unlessHeld(list, redraw);
}
