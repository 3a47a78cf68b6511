import { useInsertionEffect, useMemo, useRef } from 'react';
import { answerTo, markUnderWay } from '../../shared/under-way.ts';
import { mayLeaveSent } from '../../controls/open-dialog.ts';
import { sayName } from '../../controls/stored-work.ts';
import {
  holdWork,
  mayDropThis,
  mayReplace,
  releaseWork,
  type UnsavedWork,
} from '../../shared/unsaved-work.ts';
import { useStage } from '../runtime/screen.ts';
import type { CopyState } from './working-copy.ts';

/**
 * While `name` isn't empty, tells the window that an editor holds unsaved work, even if the owner has gone to another
 * screen. Call the returned function before something else takes the editor's place: it stores the work as a draft by
 * `save`. If `save` is missing or fails, it asks the owner, and returns false if the owner wants to keep the work.
 * While the work `isSent` and has no answer yet, the question is whether to leave without waiting for the answer.
 * Changes in a `copy` are stored on this computer and outlast the screen. The owner is then asked only before the
 * editor opens another record: if the owner agrees, the changes are deleted.
 */
export function useUnsavedWork(
  name: string,
  save?: () => Promise<unknown>,
  isSent = false,
  copy?: Pick<CopyState, 'place' | 'end'>,
): () => Promise<boolean> {
  const latest = useRef({ name, save, copy });
  const hasDraft = !!save;
  const isKept = !!copy;
  const { box, portal } = useStage();
  const work = useMemo<UnsavedWork>(
    () => ({
      name: () => (latest.current.copy ? sayName(latest.current.copy.place.name) : latest.current.name),
      save: hasDraft ? async () => latest.current.save?.() : undefined,
      ...{ screenElement: box, outlivesScreens: isKept, outlivesWindow: isKept },
    }),
    [hasDraft, isKept, box],
  );
  // insertion effects are the only ones that last while the owner is on another screen
  useInsertionEffect(() => {
    latest.current = { name, save, copy };
    if (name) holdWork(work);
    else releaseWork(work);
  });
  useInsertionEffect(() => () => releaseWork(work), [work]);
  useInsertionEffect(() => (isSent ? markUnderWay(work) : undefined), [isSent, work]);
  return useMemo(
    () => async () => {
      const answered = answerTo(work);
      if (answered) return mayLeaveSent(answered, portal);
      const { name: begun, copy: own } = latest.current;
      if (!own) return mayDropThis(work);
      if (begun && !(await mayReplace(begun))) return false;
      own.end();
      return true;
    },
    [work, portal],
  );
}
