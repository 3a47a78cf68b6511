import { useState } from 'react';
import { useFocusBack, useOneAtATime } from '../../kit/index.ts';

/** One action of a panel at a time. What it answers, or why it failed, stands in the panel's own line. */
export function useOneAction() {
  const { running, run } = useOneAtATime();
  const [message, setMessage] = useState('');
  useFocusBack(!!running);
  return {
    ...{ busy: !!running, message },
    run: (step: () => Promise<string | void>) =>
      run(
        'step',
        async () => {
          setMessage('');
          setMessage((await step()) ?? '');
        },
        (failure) => setMessage(String(Object(failure).message)),
      ),
  };
}
