// Saves the owner's reviews of the selected results as one file.
import { download } from '../../kits/making/index.ts';
import type { Conversation } from '../conversation/conversation.ts';
import { readReview, reviewState } from '../library/record.ts';
import { receiptsOf, revisionOf, type Result } from '../model/result.ts';
import type { Room } from '../room.ts';

export function saveReviews({ library, results }: Room, { state }: Conversation, selection: Result[]) {
  const made = state.cards.map(results.of);
  const report = {
    format: 'zevovozo-personal-review',
    version: 1,
    exportedAt: new Date().toISOString(),
    scope: 'Personal observations, not execution approvals or a compliance audit',
    results: selection.map((result) => {
      const review = readReview(library.current.reviews.get(result.key));
      const revision = revisionOf(result, made);
      return {
        title: review.title || result.title || result.kind,
        kind: result.kind,
        collection: review.collection,
        status: reviewState(review, revision),
        observedRevision: revision,
        notes: review.notes,
        cues: review.cues,
        receipts: receiptsOf(result, made),
      };
    }),
  };
  return download(
    new Blob([JSON.stringify(report, null, 2)], { type: 'application/json' }),
    'deliverable-review.json',
  );
}
