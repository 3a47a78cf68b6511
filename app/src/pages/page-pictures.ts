// Small pictures of the pages that agents build. The pictures are taken one at a time and cached in memory.
import { makeTurns } from '../foundation/turns.ts';
import type { PagePicture } from '../shared/records/preview.ts';
import { isWebAddress } from '../shared/web-address.ts';
import { takePicture } from './take-picture.ts';

const KEEP = 60;
const usualAgeMs = 600_000;
const leastAgeMs = 5000;
/** A page that was empty is tried again after this time. */
const withoutPictureMs = 15_000;

/** Maps the addresses of pages to their pictures, the oldest picture first. */
const kept = new Map<string, { at: number; shot: PagePicture | null }>();
const line = makeTurns();
let owner = new AbortController();

/** A cached picture younger than `age` milliseconds, else a new one. Null if none can be taken. Never fails. */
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

/** Forgets all pictures at the sign-out. Calls that wait for a picture get null. */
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

/** Caches a picture. If there is no new one, an older one stays. */
function keep(address: string, taken: PagePicture | null) {
  const shot = taken ?? kept.get(address)?.shot ?? null;
  kept.delete(address);
  kept.set(address, { at: Date.now(), shot });
  for (const old of [...kept.keys()].slice(0, -KEEP)) kept.delete(old);
  return shot;
}
