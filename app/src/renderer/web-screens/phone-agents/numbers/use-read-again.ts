import { useEffect, useRef } from 'react';
import type { Read } from '../../runtime/index.ts';

/** Reads again, without hiding what is shown, whenever `refreshCount` changes. */
export function useReadAgain({ reload }: Read<unknown>, refreshCount: number) {
  const read = useRef(refreshCount);
  useEffect(() => {
    if (read.current !== refreshCount) void reload({ quiet: true });
    read.current = refreshCount;
  }, [refreshCount]);
}
