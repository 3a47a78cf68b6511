// Reviews that were begun and not saved, each with its result.
import { copiesIn } from '../../../controls/working-copy.ts';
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

/** By the key of a result. */
export const unsavedReviews = ({ host }: MakingContext) =>
  copiesIn<UnsavedReview>((key) => host.copyOf('review', key), host.onLeave);
