// Pictures of the pages that agents build: taken one at a time, and kept in memory by their address.
import { makeTurns } from '../foundation/turns.ts';
import type { PagePicture } from '../shared/records/preview.ts';
import { isWebAddress } from '../shared/web-address.ts';
import { takePicture } from './take-picture.ts';

const KEEP = 60;
const usualAgeMs = 600_000;
const leastAgeMs = 5000;
/** A page that had nothing to show may have something soon. */
const withoutPictureMs = 15_000;

/** The one taken longest ago first. */
const kept = new Map<string, { at: number; shot: PagePicture | null }>();
const line = makeTurns();
let owner = new AbortController();

/** One that is younger than `age` milliseconds, or a new one. Never fails: null when the page has nothing to show yet. */
export async function pagePicture(address: string, age?: number): Promise<PagePicture | null> {
  if (!isWebAddress(address)) return null;
  const accepted = Math.max(leastAgeMs, Number(age) || usualAgeMs);
  const { signal } = owner;
  const known = fresh(address, accepted);
  if (known) return known.shot;

  return line.take(['pictures'], async () => {
    if (signal.aborted) return null;
    const meanwhile = fresh(address, accepted);
    if (meanwhile) return meanwhile.shot;
    const taken = await takePicture(address, signal).catch(() => null);
    return signal.aborted ? null : keep(address, taken);
  });
}

/** The one under way ends at once, and those that wait for their turn answer null. */
export function forgetPictures() {
  owner.abort();
  owner = new AbortController();
  kept.clear();
}

function fresh(address: string, age: number) {
  const entry = kept.get(address);
  const limit = entry?.shot ? age : Math.min(age, withoutPictureMs);
  return entry && Date.now() - entry.at < limit ? entry : undefined;
}

/** An earlier picture is better than none. */
function keep(address: string, taken: PagePicture | null) {
  const shot = taken ?? kept.get(address)?.shot ?? null;
  kept.delete(address);
  kept.set(address, { at: Date.now(), shot });
  for (const old of [...kept.keys()].slice(0, -KEEP)) kept.delete(old);
  return shot;
}
