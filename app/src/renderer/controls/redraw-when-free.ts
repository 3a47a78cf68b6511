// Delays redrawing a list while the owner uses one of its rows: with an open menu, a name field or a drag.

const holds = new Set<{ element: Element }>();
const putOff = new Map<() => void, Element>();

/** Blocks redrawing around `element` until the returned function is called, which is safe to call twice. */
export function hold(element: Element): () => void {
  const one = { element };
  holds.add(one);
  return () => {
    // redrawing waits a moment, since the chosen menu entry may open a name field in the same row
    if (holds.delete(one)) queueMicrotask(catchUp);
  };
}

export const isHeld = (list: Element) => [...holds].some(({ element }) => list.contains(element));

/** Runs `redraw` now, or once when the list is no longer in use. Pass the same function each time. */
export function redrawWhenFree(list: Element, redraw: () => void) {
  if (isHeld(list)) return void putOff.set(redraw, list);
  putOff.delete(redraw);
  redraw();
}

function catchUp() {
  for (const [redraw, list] of [...putOff]) redrawWhenFree(list, redraw);
}
