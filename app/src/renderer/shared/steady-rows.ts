// Keeps the rows of a list in place while the owner clicks through them, so that the next click hits the right row.
// From a click in the list until the pointer leaves it, removed rows keep their place and new ones come last. While the
// mouse button is down nothing is redrawn, because a redrawn button would lose its click. Each row waits only for the
// answer to its own change, and shows the result without changing its height.

/** The rows in their old order with new ones at the end, and the keys of removed rows that only keep their place. */
export function withPlaces<Row>(before: readonly Row[], now: readonly Row[], keyOf: (row: Row) => string) {
  const left = new Map(now.map((row) => [keyOf(row), row]));
  const gone = new Set<string>();
  const rows = before.map((row) => {
    const key = keyOf(row);
    const fresh = left.get(key);
    if (!left.delete(key)) gone.add(key);
    return fresh ?? row;
  });
  return { rows: [...rows, ...left.values()], gone };
}

export interface SteadyRows {
  /** Draws the list now, or after the click that is under way. */
  draw(): void;
  /** What `list` should show for new `rows`: while rows are held, removed ones keep their place. Uses `data-id`. */
  rowsFor(list: HTMLElement, rows: HTMLElement[]): HTMLElement[];
  /** Whether removed rows keep their place now. */
  isHeld(): boolean;
  /** Lets the list show other rows at once. Call it in a click that asks for other rows, such as "Show more". */
  forget(): void;
}

/** For a list without React, which must be drawn through the returned `draw`. React lists have `useSteadyRows`. */
export function steadyRows(place: HTMLElement, drawList: () => void): SteadyRows {
  /** True from a click in `place` until the pointer leaves it. */
  let isHeld = false;
  let isPressing = false;
  let isDue = false;

  function draw() {
    isDue = isPressing;
    if (!isPressing) drawList();
  }
  function press() {
    isHeld = isPressing = true;
    const release = new AbortController();
    const { signal } = release;
    const letGo = () => {
      release.abort();
      // the rows are released after the click was handled
      setTimeout(() => {
        isPressing = false;
        if (isDue) draw();
      });
    };
    for (const end of ['pointerup', 'pointercancel']) addEventListener(end, letGo, { signal, capture: true });
  }
  place.addEventListener('pointerdown', press);
  place.addEventListener('pointerleave', () => {
    if (!isHeld) return;
    isHeld = false;
    draw();
  });

  const keyOf = ({ dataset, className }: HTMLElement) => dataset.id ?? className;
  return {
    draw,
    rowsFor(list, now) {
      if (!isHeld) return now;
      const { rows, gone } = withPlaces([...list.children] as HTMLElement[], now, keyOf);
      for (const row of rows) row.inert = gone.has(keyOf(row));
      return rows;
    },
    isHeld: () => isHeld,
    // ends the press too: `letGo` ends it only after a moment, when the rows that the click asked for may have come
    forget: () => void (isHeld = isPressing = false),
  };
}
