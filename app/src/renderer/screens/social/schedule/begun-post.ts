// A new post that is being written. It waits for the owner while the screen is left; only the window's end would lose it.
import { holdWork, releaseWork, type UnsavedWork } from '../../../shared/unsaved-work.ts';
import { draftTitle, type Draft } from './draft.ts';

const begun = new Map<string, { draft: Draft; work: UnsavedWork }>();

/** `place` is one business of one owner. Without a draft there is nothing to wait any more. */
export function keepPost(place: string, draft?: Draft) {
  const known = begun.get(place);
  if (known && draft) known.draft = draft;
  else if (known) {
    releaseWork(known.work);
    begun.delete(place);
  } else if (draft) {
    const kept = { draft, work: { name: () => draftTitle(kept.draft), waits: true } };
    begun.set(place, kept);
    holdWork(kept.work);
  }
}

export const begunPost = (place: string): Draft | undefined => begun.get(place)?.draft;
