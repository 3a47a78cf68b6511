import { useEffect, useRef } from 'react';
import type { Read } from '../../runtime/index.ts';

/** Reads again, without hiding what is shown, whenever `readCount` changes. */
export function useReadAgain({ reload }: Read<unknown>, readCount: number) {
  const read = useRef(readCount);
  useEffect(() => {
    if (read.current !== readCount) void reload({ quiet: true });
    read.current = readCount;
  }, [readCount]);
}
