// Reviews that were begun and not saved. They wait in the window's memory while the owner looks at something else.
import type { MakingContext } from '../../kits/making/index.ts';
import type { Review } from '../library/record.ts';

export interface UnsavedReview {
  review: Review;
  /** The build that was looked at. */
  revision: string;
  /** A cue whose text isn't added yet. */
  cueText: string;
  cueAt?: number;
}

const KEY = 'unsaved-reviews';

/** By the key of a result. */
const all = (ctx: MakingContext) => {
  const held = ctx.cached<Map<string, UnsavedReview>>(KEY) ?? new Map<string, UnsavedReview>();
  ctx.keep(KEY, held);
  return held;
};

export const unsavedReview = (ctx: MakingContext, key: string) => all(ctx).get(key);

export function keepUnsaved(ctx: MakingContext, key: string, unsaved: UnsavedReview | undefined) {
  if (unsaved) all(ctx).set(key, unsaved);
  else all(ctx).delete(key);
}

export const hasUnsaved = (ctx: MakingContext) => all(ctx).size > 0;
export const dropUnsaved = (ctx: MakingContext) => all(ctx).clear();
