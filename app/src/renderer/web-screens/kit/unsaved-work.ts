import { useInsertionEffect, useMemo, useRef, type RefObject } from 'react';
import { sentFrom } from '../../shared/under-way.ts';
import { mayLeaveSent } from '../../controls/open-dialog.ts';
import { useStage } from '../runtime/screen.ts';
import { holdWork, mayDropThis, releaseWork, type UnsavedWork } from '../../shared/unsaved-work.ts';

/**
 * Says while `name` isn't empty that an editor holds unsaved work, also while the owner is elsewhere. `save` stores all
 * of it as a draft. The answer asks whether another thing may take the editor's place: a draft is saved, else the owner
 * decides. While `form` is being sent, they are asked about that instead.
 */
export function useUnsavedWork(
  name: string,
  save?: () => Promise<unknown>,
  form?: RefObject<HTMLElement | null>,
): () => Promise<boolean> {
  const latest = useRef({ name, save });
  const hasDraft = !!save;
  const { box, portal } = useStage();
  const work = useMemo<UnsavedWork>(
    () => ({
      name: () => latest.current.name,
      save: hasDraft ? async () => latest.current.save?.() : undefined,
      box,
    }),
    [hasDraft, box],
  );
  // the one kind of effect that lasts while a screen sleeps
  useInsertionEffect(() => {
    latest.current = { name, save };
    if (name) holdWork(work);
    else releaseWork(work);
  });
  useInsertionEffect(() => () => releaseWork(work), [work]);
  return useMemo(
    () => () => {
      const answered = form?.current && sentFrom(form.current);
      return answered ? mayLeaveSent(answered, portal) : mayDropThis(work);
    },
    [work, form, portal],
  );
}
