import { useInsertionEffect, useMemo, useRef } from 'react';
import { answerTo, begin } from '../../shared/under-way.ts';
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
 * Says while `name` isn't empty that an editor holds unsaved work, also while the owner is elsewhere. `save` stores all
 * of it as a draft. The answer asks whether another thing may take the editor's place: a draft is saved, else the owner
 * decides. While all of it `isSent`, and has no answer yet, they are asked about that instead. With a working `copy` the
 * next window has it too: only another thing in the editor's place is asked about, and what the owner lets go of then is
 * gone.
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
      ...{ box, waits: isKept, isStored: isKept },
    }),
    [hasDraft, isKept, box],
  );
  // the one kind of effect that lasts while a screen sleeps
  useInsertionEffect(() => {
    latest.current = { name, save, copy };
    if (name) holdWork(work);
    else releaseWork(work);
  });
  useInsertionEffect(() => () => releaseWork(work), [work]);
  useInsertionEffect(() => (isSent ? begin(work) : undefined), [isSent, work]);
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
