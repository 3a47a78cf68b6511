import { useState } from 'react';

/**
 * Like `useState`, for what a view's dialog is open for. The owner may close a dialog that still waits for an answer
 * and open another: a late call from the first one then doesn't close the second.
 */
export function useOpened<Thing>() {
  const [opened, setOpened] = useState<{ thing?: Thing }>({});
  const set = (thing?: Thing) =>
    setOpened((latest) => (opened.thing === undefined || latest === opened ? { thing } : latest));
  return [opened.thing, set] as const;
}
