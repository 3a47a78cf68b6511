import { useState, type RefObject } from 'react';
import { useFocusBack, useOneAtATime } from '../../kit/index.ts';

/**
 * One act at a time, each under a name. What the last one said stands until the next begins; a failure becomes a sentence.
 * `box` takes the focus of a button that is gone afterwards.
 */
export function useActs(errorText: (failure: unknown) => string, box?: RefObject<HTMLElement | null>) {
  const { running, run } = useOneAtATime();
  const [notice, setNotice] = useState('');
  const [alert, setAlert] = useState('');
  useFocusBack(!!running, box);
  return {
    ...{ running, notice, alert, setNotice, setAlert },
    run: (name: string, act: () => Promise<unknown>) =>
      run(
        name,
        async () => {
          setNotice('');
          setAlert('');
          await act();
        },
        (failure) => setAlert(errorText(failure)),
      ),
  };
}
