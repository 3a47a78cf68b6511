import { useLayoutEffect, useRef } from 'react';

/** Moves the focus in a list that is edited: to a new item's first field, or to "Add" after one was removed. */
export function useItemFocus<List extends HTMLElement>(count: number, field = 'input, select, textarea') {
  const list = useRef<List>(null);
  const add = useRef<HTMLButtonElement>(null);
  const pressed = useRef<'add' | 'remove'>(undefined);
  useLayoutEffect(() => {
    if (pressed.current === 'add') {
      const first = list.current?.lastElementChild?.querySelector<HTMLElement>(field);
      first?.focus();
      if (first instanceof HTMLInputElement) first.select();
    }
    if (pressed.current === 'remove') add.current?.focus();
    pressed.current = undefined;
  }, [count]);

  const after = (what: 'add' | 'remove') => (change: () => void) => () => {
    pressed.current = what;
    change();
  };
  return { list, add, adding: after('add'), removing: after('remove') };
}
