import { useEffect, useRef } from 'react';
import type { Read } from '../../runtime/index.ts';

/** Reads again, without hiding what is shown, whenever `round` changes. */
export function useReadAgain({ reload }: Read<unknown>, round: number) {
  const read = useRef(round);
  useEffect(() => {
    if (read.current !== round) void reload({ quiet: true });
    read.current = round;
  }, [round]);
}
