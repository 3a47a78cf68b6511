// What a part of a screen starts for as long as it is seen. All of it ends when the part goes or the screen is left, and
// starts again when the owner comes back. Never use the page's own timers and listeners in a screen.
import { useEffect, useEffectEvent, useState } from 'react';
import { lifeOf } from '../../screens/host/index.ts';

/** `start` gets what plain screens have in their context: `every`, `later`, `listen`, `objectUrl`, `onLeave`, `newest`. */
export function useLife(start: (life: ReturnType<typeof lifeOf>) => void, reasons: unknown[] = []) {
  const begin = useEffectEvent(start);
  useEffect(() => {
    const end = new AbortController();
    begin(lifeOf(end.signal));
    return () => end.abort();
  }, reasons);
}

/** The pause begins when a turn has ended. Turns are skipped while the window is hidden, unless `whileHidden`. */
export function useEvery(ms: number, run: () => unknown, options?: { whileHidden?: boolean }) {
  const turn = useEffectEvent(run);
  useLife(({ every }) => void every(ms, () => turn(), options), [ms]);
}

/** What is shown may not be true any more, for what no `useRead` shows. `read` is told whether the owner has just come back. */
export function useOutdated(read: (hasReturned: boolean) => unknown) {
  const again = useEffectEvent(read);
  useLife(({ whenOutdated }) => void whenOutdated((hasReturned) => again(hasReturned)));
}

/** An address under which the page can show these bytes. Empty until the part stands. */
export function useObjectUrl(blob: Blob | null | undefined): string {
  const [address, setAddress] = useState('');
  useLife(({ objectUrl }) => setAddress(blob ? objectUrl(blob) : ''), [blob]);
  return address;
}
