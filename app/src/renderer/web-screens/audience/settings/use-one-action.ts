import { useRef, useState } from 'react';
import { useFocusBack } from '../../kit/index.ts';

/** One action of a panel at a time. What it answers, or why it failed, stands in the panel's own line. */
export function useOneAction() {
  const [busy, setBusy] = useState(false);
  const [message, setMessage] = useState('');
  const isRunning = useRef(false);
  useFocusBack(busy);

  async function run(step: () => Promise<string | void>) {
    if (isRunning.current) return;
    isRunning.current = true;
    setBusy(true);
    setMessage('');
    try {
      setMessage((await step()) ?? '');
    } catch (failure) {
      setMessage(String(Object(failure).message));
    }
    isRunning.current = false;
    setBusy(false);
  }
  return { busy, message, run };
}
