import { createContext, useContext, useInsertionEffect, useState } from 'react';
import { openCopy, type CopyPlace } from '../../controls/working-copy.ts';
import type { ScreenContext } from '../../screens/host/index.ts';
import { useScreen } from '../runtime/index.ts';

/** The record whose editor contains a form, such as the campaign around the form for a test message. */
export const RecordAround = createContext<CopyPlace | undefined>(undefined);

/**
 * The `copyOf` of the screen's context. Within a `RecordAround`, unsaved changes are stored as a part of that record:
 * `endCopies` then deletes them together with the record's own unsaved changes.
 */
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
 * The owner's unsaved changes to one record, named by `copyOf('employee', id)` of the screen's context. They outlive
 * the screen and the window, until `end` is called. `now` gives the record as it stands, or the empty form.
 */
export function useWorkingCopy<Value extends object>(place: CopyPlace, now: () => Value) {
  const [shown, setShown] = useState<{ value: Value; resetCount: number }>();
  // made once, since components that are rarely redrawn hold on to these functions
  const [{ first, ...copy }] = useState(() => {
    const own = openCopy(place, now(), showAnew);
    const opened = { value: own.value(), resetCount: 0 };
    let latest = opened;
    function show(value: Value, resetCount = latest.resetCount) {
      setShown((latest = { value, resetCount }));
      return value;
    }
    function showAnew(value: Value) {
      show(value, latest.resetCount + 1);
    }
    let hasEnded = false;
    let isGone = false;
    const change: Change<Value> = (next: Value | ((before: Value) => Value)) => {
      // once the form is closed, a late answer mustn't bring back changes that the owner has discarded or saved
      if (isGone && hasEnded) return;
      hasEnded = false;
      show(typeof next === 'function' ? next(latest.value) : next);
      own.change(latest.value);
    };
    return {
      ...own,
      first: opened,
      change,
      end() {
        hasEnded = true;
        own.end();
      },
      leave() {
        isGone = true;
        own.leave();
      },
      /** Changes some of the fields. */
      set: (changes: Partial<Value>) => change((before) => ({ ...before, ...changes })),
      /** Call this when the record was read again: fields that the owner hasn't changed are updated. */
      mergeRecord: (record: Value) => show(own.mergeRecord(record)),
      /** Call this after saving, if the form stays open. */
      saved: (sent: Value, record?: Value) => show(own.saved(sent, record)),
      /** Drops the owner's changes and shows the record as it stands, or the empty form. */
      discard() {
        own.end();
        showAnew(own.value());
      },
    };
  });
  useInsertionEffect(() => copy.leave, [copy.leave]);
  const { value, resetCount } = shown ?? first;
  return {
    ...copy,
    value,
    /** Changes when the whole value was replaced. Use this as `key` of fields that hold their typed text themselves. */
    resetCount,
  };
}
