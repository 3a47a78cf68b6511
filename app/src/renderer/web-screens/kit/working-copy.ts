import { createContext, useContext, useInsertionEffect, useState } from 'react';
import { openCopy, type CopyPlace } from '../../controls/working-copy.ts';
import type { ScreenContext } from '../../screens/host/index.ts';
import { useScreen } from '../runtime/index.ts';

/** The record that is being edited around a form, such as the campaign around the test of its message. */
export const RecordAround = createContext<CopyPlace | undefined>(undefined);

/** `copyOf` of the screen's context. Within a `RecordAround` it stands under that record, and `endCopies` ends both. */
export function useCopyOf(): ScreenContext['copyOf'] {
  const { copyOf } = useScreen();
  const around = useContext(RecordAround);
  if (!around) return copyOf;
  return (kind, id = '', path) => ({
    ...around,
    ...{ id: `${around.id}/${kind}|${id}`, isRecord: !!id, at: copyOf(kind, id, path).at ?? around.at },
  });
}

interface Change<Value> {
  (next: (before: Value) => Value): void;
  (next: Value): void;
}

export type CopyState = Pick<
  ReturnType<typeof useWorkingCopy>,
  'isBegun' | 'end' | 'discard' | 'send' | 'oldChanges' | 'onTurn' | 'place'
>;

/**
 * What the owner has begun on one record, `copyOf('employee', id)` of the screen's context: it is there again after a look elsewhere and in the next
 * window, until `end`. `now` is how the record stands, or the empty form.
 */
export function useWorkingCopy<Value extends object>(place: CopyPlace, now: () => Value) {
  const [shown, setShown] = useState<{ value: Value; drawing: number }>();
  // the same functions all the time: parts that are drawn seldom hold them
  const [{ first, ...copy }] = useState(() => {
    const own = openCopy(place, now(), showAnew);
    const opened = { value: own.value(), drawing: 0 };
    let latest = opened;
    function show(value: Value, drawing = latest.drawing) {
      setShown((latest = { value, drawing }));
      return value;
    }
    function showAnew(value: Value) {
      show(value, latest.drawing + 1);
    }
    const change: Change<Value> = (next: Value | ((before: Value) => Value)) => {
      show(typeof next === 'function' ? next(latest.value) : next);
      own.change(latest.value);
    };
    return {
      ...own,
      first: opened,
      change,
      /** Some of its fields. */
      set: (changes: Partial<Value>) => change((before) => ({ ...before, ...changes })),
      /** The record was read again: what the owner hasn't changed follows. */
      over: (record: Value) => show(own.over(record)),
      /** For a form that stays. */
      saved: (sent: Value, record?: Value) => show(own.saved(sent, record)),
      /** The owner wants the record as it stands, or the empty form. */
      discard() {
        own.end();
        showAnew(own.value());
      },
    };
  });
  useInsertionEffect(() => copy.leave, [copy.leave]);
  const { value, drawing } = shown ?? first;
  return {
    ...copy,
    value,
    /** Another one once all was replaced: a `key` for fields that hold by themselves what is typed in them. */
    drawing,
  };
}
