import type { ReviewStatus } from '../library/record.ts';
import type { RoomWord } from '../words.ts';

export const REVIEW_WORDS: Record<ReviewStatus, RoomWord> = {
  unreviewed: 'cr_wr_rv_unreviewed',
  changes: 'cr_wr_rv_changes',
  reviewed: 'cr_wr_rv_reviewed',
};
