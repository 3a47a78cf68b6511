// The rows of the sidebar outlive its drawings: one is built again only when what it shows has changed.
import { keptFor } from '../../ground/place/index.ts';

const kept = keptFor('business', () => new Map<string, { facts: string; row: HTMLElement; used: boolean }>());

/** `build` may use nothing but `facts`. The key stands in the row's `data-row`. */
export function keptRow<Facts>(key: string, facts: Facts, build: (facts: Facts) => HTMLElement): HTMLElement {
  const written = JSON.stringify(facts);
  const before = kept().get(key);
  const row = before?.facts === written ? before.row : build(facts);
  if (row !== before?.row) row.dataset.row = key;
  kept().set(key, { facts: written, row, used: true });
  return row;
}

/** Forgets the rows that nobody asked for since the last call. */
export function sweepRows() {
  for (const [key, entry] of kept()) {
    if (!entry.used) kept().delete(key);
    entry.used = false;
  }
}
