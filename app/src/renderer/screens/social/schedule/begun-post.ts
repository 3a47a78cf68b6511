// Keeps a new post that the owner has begun, while the screen is closed. The text is also stored on the disk, so only
// the files would be lost when the window closes.
import { holdWork, releaseWork, type UnsavedWork } from '../../../shared/unsaved-work.ts';
import { draftTitle, type Draft } from './draft.ts';

const begun = new Map<string, { draft: Draft; work: UnsavedWork }>();

/** Keeps the begun post. `place` stands for one business of one owner. Without a `draft`, the kept post is dropped. */
export function keepPost(place: string, draft?: Draft) {
  const known = begun.get(place);
  if (!draft) begun.delete(place);
  else if (known) known.draft = draft;
  else {
    const kept = { draft, work: { name: () => draftTitle(kept.draft), outlivesScreens: true } };
    begun.set(place, kept);
  }
  const { work } = begun.get(place) ?? known ?? {};
  if (!work) return;
  if (draft?.files.length) holdWork(work);
  else releaseWork(work);
}

export const begunPost = (place: string): Draft | undefined => begun.get(place)?.draft;
