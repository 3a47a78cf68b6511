import { useState } from 'react';

/**
 * What the dialog of a view is open for, like `useState`. The owner may leave one whose answer is still to come, and open
 * the next: what the first one sets afterwards doesn't close that.
 */
export function useOpened<Thing>() {
  const [opened, setOpened] = useState<{ thing?: Thing }>({});
  const set = (thing?: Thing) =>
    setOpened((latest) => (opened.thing === undefined || latest === opened ? { thing } : latest));
  return [opened.thing, set] as const;
}
