// The owner's unsaved changes to reviews of results.
import { copiesIn } from '../../../controls/working-copy.ts';
import type { MakingContext } from '../../kits/making/index.ts';
import type { Review } from '../library/record.ts';

interface UnsavedReview {
  review: Review;
  /** If the result is an app: the id of the app's build under review. Otherwise empty. */
  revision: string;
  /** The text of a cue (a timed comment) that wasn't added yet. */
  cueText: string;
  cueAt?: number;
}

/** The reviews with unsaved changes, by the `key` of the result. */
export const unsavedReviews = ({ host }: MakingContext) =>
  copiesIn<UnsavedReview>((key) => host.copyOf('review', key), host.onLeave);
