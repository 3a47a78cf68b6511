// Timers, listeners and the like for a part of a screen. They end when the part is removed or the owner leaves the
// screen, and start again when the owner comes back. Use these in screens, never the browser's own.
import { useEffect, useEffectEvent, useState } from 'react';
import { lifeOf } from '../../screens/host/index.ts';

/** `start` gets what screens without React have in their context: `every`, `later`, `listen`, `onLeave` and others. */
export function useWhileShown(start: (life: ReturnType<typeof lifeOf>) => void, reasons: unknown[] = []) {
  const begin = useEffectEvent(start);
  useEffect(() => {
    const end = new AbortController();
    begin(lifeOf(end.signal));
    return () => end.abort();
  }, reasons);
}

/** Runs `run` again and again, each time `ms` after its last end; in a hidden window only with `whileHidden`. */
export function useEvery(ms: number, run: () => unknown, options?: { whileHidden?: boolean }) {
  const turn = useEffectEvent(run);
  useWhileShown(({ every }) => void every(ms, () => turn(), options), [ms]);
}

/** For data without `useRead`: calls `read` when it may be out of date. `hasReturned`: the owner has just come back. */
export function useOutdated(read: (hasReturned: boolean) => unknown) {
  const again = useEffectEvent(read);
  useWhileShown(({ whenOutdated }) => void whenOutdated((hasReturned) => again(hasReturned)));
}

/** An address under which the page can show the blob. Empty when the component is first drawn. */
export function useObjectUrl(blob: Blob | null | undefined): string {
  const [address, setAddress] = useState('');
  useWhileShown(({ objectUrl }) => setAddress(blob ? objectUrl(blob) : ''), [blob]);
  return address;
}
