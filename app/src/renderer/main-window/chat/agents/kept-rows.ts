// Reuses the sidebar's rows between drawings. A row is rebuilt only when what it shows has changed.
import { stateOfVisit } from '../../ground/place/index.ts';

const kept = stateOfVisit(
  'business',
  () => new Map<string, { facts: string; row: HTMLElement; used: boolean }>(),
);

/** Reuses the row with this key while its facts are the same. `build` may therefore use only `facts`. */
export function keptRow<Facts>(key: string, facts: Facts, build: (facts: Facts) => HTMLElement): HTMLElement {
  const written = JSON.stringify(facts);
  const before = kept().get(key);
  const row = before?.facts === written ? before.row : build(facts);
  if (row !== before?.row) row.dataset.row = key;
  kept().set(key, { facts: written, row, used: true });
  return row;
}

/** Drops the rows that weren't drawn since the last call. */
export function sweepRows() {
  for (const [key, entry] of kept()) {
    if (!entry.used) kept().delete(key);
    entry.used = false;
  }
}
