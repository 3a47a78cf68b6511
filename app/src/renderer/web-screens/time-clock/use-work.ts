import { useRef, useState } from 'react';
import { timeClockErrorText } from './errors.ts';

/** One write at a time, also after a double click. A failure stands as a sentence until the next try. */
export function useWork() {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const isRunning = useRef(false);

  async function run(work: () => Promise<unknown>) {
    if (isRunning.current) return;
    isRunning.current = true;
    setBusy(true);
    setError('');
    try {
      await work();
    } catch (failure) {
      setError(timeClockErrorText(failure));
    } finally {
      isRunning.current = false;
      setBusy(false);
    }
  }

  return { busy, error, setError, run };
}
