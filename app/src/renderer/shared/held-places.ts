// Who decides about one row after the other presses where the next one stands. From a press in such a list until the
// pointer has left it, no row moves: what has gone keeps its place, and what is new comes last. While the press lasts,
// nothing is drawn at all: a button that is drawn anew between press and release would take the click along. For the same
// reason each row waits for its own answer alone, and what a row says of that takes no room.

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
  /** Draws the list now, or once the press that is under way has done its work. */
  draw(): void;
  /** What `list`, which lies in the place, shows instead of these rows. They are told apart by `data-id`. */
  rowsFor(list: HTMLElement, rows: HTMLElement[]): HTMLElement[];
  /** Whether rows keep their place, for a list that is drawn only when something has changed. */
  isHeld(): boolean;
  /** For a press that asks for other rows. */
  forget(): void;
}

/** For rows that the page draws, always by `draw` of the answer. Lists of React have `useHeldPlaces`. */
export function heldPlaces(place: HTMLElement, drawList: () => void): HeldPlaces {
  /** Since a press, until the pointer has left. */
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
      // its click comes first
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
    forget: () => void (isHeld = false),
  };
}
