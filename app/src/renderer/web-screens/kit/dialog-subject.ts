import { useState } from 'react';

/**
 * Like `useState`, for the thing that a dialog is open for, such as a row. The owner may close a dialog that still
 * waits for an answer, and open another one: the late answer to the first then doesn't close the second.
 */
export function useDialogSubject<Thing>() {
  const [opened, setOpened] = useState<{ thing?: Thing }>({});
  const set = (thing?: Thing) =>
    setOpened((latest) => (opened.thing === undefined || latest === opened ? { thing } : latest));
  return [opened.thing, set] as const;
}
