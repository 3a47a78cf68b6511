import { useState } from 'react';

/** What is begun while another action still waits for its answer is ignored, also by a double click. */
export function oneAtATime(show: (running: string) => void) {
  let isRunning = false;
  return async (name: string, action: () => Promise<unknown>, failed: (failure: unknown) => void) => {
    if (isRunning) return;
    isRunning = true;
    show(name);
    try {
      await action();
    } catch (failure) {
      failed(failure);
    } finally {
      isRunning = false;
      show('');
    }
  };
}

/** `running` names the action that is under way. */
export function useOneAtATime() {
  const [running, setRunning] = useState('');
  const [run] = useState(() => oneAtATime(setRunning));
  return { running, run };
}
