import { useRef, useState, type RefObject } from 'react';
import { useFocusBack } from '../../kit/index.ts';

/**
 * One act at a time, each under a name, also after a double click. What the last one said stands until the next begins;
 * a failure becomes a sentence. `box` takes the focus of a button that is gone afterwards.
 */
export function useActs(errorText: (failure: unknown) => string, box?: RefObject<HTMLElement | null>) {
  const [running, setRunning] = useState('');
  const [notice, setNotice] = useState('');
  const [alert, setAlert] = useState('');
  const isRunning = useRef(false);
  useFocusBack(!!running, box);

  async function run(name: string, act: () => Promise<unknown>) {
    if (isRunning.current) return;
    isRunning.current = true;
    setRunning(name);
    setNotice('');
    setAlert('');
    try {
      await act();
    } catch (failure) {
      setAlert(errorText(failure));
    } finally {
      isRunning.current = false;
      setRunning('');
    }
  }
  return { running, notice, alert, setNotice, setAlert, run };
}
