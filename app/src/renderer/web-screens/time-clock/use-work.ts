import { useState } from 'react';
import { useOneAtATime } from '../kit/index.ts';
import { timeClockErrorText } from './errors.ts';

/** One write at a time. A failure stands as a sentence until the next try. */
export function useWork() {
  const { running, run } = useOneAtATime();
  const [error, setError] = useState('');
  return {
    ...{ busy: !!running, error, setError },
    run: (work: () => Promise<unknown>) =>
      run(
        'work',
        async () => {
          setError('');
          await work();
        },
        (failure) => setError(timeClockErrorText(failure)),
      ),
  };
}
