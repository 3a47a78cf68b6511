import { useInsertionEffect, useRef, useState } from 'react';
import { openCopy, type CopyPlace } from '../../controls/working-copy.ts';

type Next<Value> = Value | ((before: Value) => Value);

export type CopyState = Pick<
  ReturnType<typeof useWorkingCopy>,
  'isBegun' | 'end' | 'discard' | 'cameBack' | 'place'
>;

/**
 * What the owner has begun on one record, `copyOf('employee', id)` of the screen's context: it is there again after a look elsewhere and in the next
 * window, until `end`. `now` is how the record stands, or the empty form.
 */
export function useWorkingCopy<Value extends object>(place: CopyPlace, now: () => Value) {
  const [copy] = useState(() => openCopy(place, now(), (returned) => show(returned)));
  const [value, setValue] = useState(copy.value);
  const latest = useRef(value);
  function show(next: Value) {
    latest.current = next;
    setValue(next);
  }
  useInsertionEffect(() => copy.leave, [copy]);
  return {
    ...copy,
    value,
    change(next: Next<Value>) {
      show(typeof next === 'function' ? next(latest.current) : next);
      copy.change(latest.current);
    },
    /** The record was read again or saved: what the owner hasn't changed follows. */
    over(now: Value) {
      const next = copy.over(now);
      show(next);
      return next;
    },
    /** The owner wants the record as it stands. */
    discard() {
      copy.end();
      show(copy.value());
    },
  };
}
