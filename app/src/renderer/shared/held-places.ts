// Who decides about one row after the other presses where the next one stands. From a press in such a list until the
// pointer has left it, no row moves: what has gone keeps its place, and what is new comes last.

/** The rows as they were, with what is new behind them, and the keys of those that only keep their place. */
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

export interface HeldPlaces {
  /** What `list`, which lies in the place, shows instead of these rows. They are told apart by `data-id`. */
  rowsFor(list: HTMLElement, rows: HTMLElement[]): HTMLElement[];
  /** For a press that asks for other rows. */
  forget(): void;
}

/** For rows that the page draws; `draw` is called when the pointer has left. Lists of React have `useHeldPlaces`. */
export function heldPlaces(place: HTMLElement, draw: () => void): HeldPlaces {
  let isPressed = false;
  place.addEventListener('pointerdown', () => (isPressed = true));
  place.addEventListener('pointerleave', () => {
    if (!isPressed) return;
    isPressed = false;
    draw();
  });
  const keyOf = ({ dataset, className }: HTMLElement) => dataset.id ?? className;
  return {
    rowsFor(list, now) {
      if (!isPressed) return now;
      const { rows, gone } = withPlaces([...list.children] as HTMLElement[], now, keyOf);
      for (const row of rows) row.inert = gone.has(keyOf(row));
      return rows;
    },
    forget: () => void (isPressed = false),
  };
}
