import { useState } from 'react';

/** Like `useState`, for what a dialog is about, such as a row. A late answer to one dialog doesn't close the next. */
export function useDialogSubject<Thing>() {
  const [opened, setOpened] = useState<{ thing?: Thing }>({});
  const set = (thing?: Thing) =>
    setOpened((latest) => (opened.thing === undefined || latest === opened ? { thing } : latest));
  return [opened.thing, set] as const;
}
