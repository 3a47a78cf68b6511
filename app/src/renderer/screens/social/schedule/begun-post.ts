// A new post that is being written. It waits for the owner while the screen is left. Its words stand in its working copy
// too: only its files would be lost by the window's end.
import { holdWork, releaseWork, type UnsavedWork } from '../../../shared/unsaved-work.ts';
import { draftTitle, type Draft } from './draft.ts';

const begun = new Map<string, { draft: Draft; work: UnsavedWork }>();

/** `place` is one business of one owner. Without a draft there is nothing to wait any more. */
export function keepPost(place: string, draft?: Draft) {
  const known = begun.get(place);
  if (!draft) begun.delete(place);
  else if (known) known.draft = draft;
  else {
    const kept = { draft, work: { name: () => draftTitle(kept.draft), waits: true } };
    begun.set(place, kept);
  }
  const { work } = begun.get(place) ?? known ?? {};
  if (!work) return;
  if (draft?.files.length) holdWork(work);
  else releaseWork(work);
}

export const begunPost = (place: string): Draft | undefined => begun.get(place)?.draft;
