// The owner's reviews of cases: the unsaved ones, called drafts, and the outcome of each save.
import { isSame, type ItemCopies } from '../../../controls/working-copy.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { isUnanswered, isUnsure } from '../../../shared/unanswered.ts';
import { codeOf } from '../words.ts';
import { passesFilter, type Case, type Report, type Review } from './cases.ts';

/** "unsure" means that the platform's answer was lost: the review may have been saved or not. */
type Outcome = 'saved' | 'saveError' | 'stale' | 'unsure';

interface Events {
  /** Called when an unsaved review was added, changed or removed. */
  drafted(): void;
  saved(id: string, review: Review): void;
  /** Reads the current review, since somebody else may have saved one. */
  readNewer(id: string): Promise<Review | undefined>;
}

export type Reviews = ReturnType<typeof openReviews>;

/** `drafts` holds the reviews that aren't saved yet, by case id. */
export function openReviews(
  send: (id: string, review: Review) => Promise<Review>,
  drafts: ItemCopies<Review>,
  { drafted, saved, readNewer }: Events,
) {
  const saving = new Set<string>();
  const outcomes = new Map<string, Outcome>();
  /** The review of the last failed save, by case id. The platform may have saved it, if only its answer was lost. */
  const lastFailed = new Map<string, Review>();

  const nowOf = (one: Case) => drafts.get(one.id) ?? one.review;

  function change(one: Case, values: Partial<Review>) {
    drafts.set(one.id, { ...nowOf(one), ...values });
    drafted();
  }

  /** Saves the owner's review of a case. What the owner types during the save stays unsaved. */
  async function save(one: Case) {
    const { id } = one;
    if (saving.has(id)) return;
    saving.add(id);
    outcomes.delete(id);
    const sent = nowOf(one);
    try {
      const review = await sendOver(id, sent);
      if (isSame(drafts.get(id), sent)) drafts.delete(id);
      lastFailed.delete(id);
      drafted();
      saved(id, review);
      outcomes.set(id, 'saved');
    } catch (failure) {
      const isStale = codeOf(failure) === 'stale_revision';
      outcomes.set(id, isStale ? 'stale' : isUnsure(failure) ? 'unsure' : 'saveError');
      if (!isStale) lastFailed.set(id, sent);
    }
    saving.delete(id);
  }

  /** Saves a review. Replaces a newer one only if that is the owner's own earlier save, whose answer was lost. */
  async function sendOver(id: string, sent: Review): Promise<Review> {
    try {
      return await send(id, sent);
    } catch (failure) {
      const isLost = isUnanswered(failure);
      const now = (isLost || codeOf(failure) === 'stale_revision') && (await readNewer(id));
      const tried = lastFailed.get(id);
      if (now && isSameReview(now, sent)) return now;
      if (isLost || !now || !tried || !isSameReview(now, tried)) throw failure;
      return send(id, { ...sent, revision: now.revision });
    }
  }

  return {
    nowOf,
    begunOn: ({ id }: Case) => drafts.of(id),
    change,
    save,
    isSaving: (id: string) => saving.has(id),
    outcomeOf: (id: string) => outcomes.get(id),
    /** Whether the case has an unsaved review, a save under way, or an outcome that the owner may not have seen. */
    isHeld: (id: string) => !!drafts.get(id) || saving.has(id) || outcomes.has(id),
    /** Called when the owner wants to replace somebody else's review with their own unsaved one. */
    keepDraft(one: Case) {
      change(one, { revision: one.review.revision });
      outcomes.delete(one.id);
    },
    discardDraft({ id }: Case) {
      drafts.delete(id);
      outcomes.delete(id);
      drafted();
    },
  };
}

const isSameReview = (one: Review, other: Review) =>
  one.status === other.status &&
  one.note.trim() === other.note.trim() &&
  (one.followUpAt && serverMs(one.followUpAt)) === (other.followUpAt && serverMs(other.followUpAt));

/** Puts a saved review into the report, and counts anew how many cases need attention. */
export function withReview(report: Report, id: string, review: Review): Report {
  const cases = report.cases.map((one) => (one.id === id ? { ...one, review } : one));
  const needsAttention = cases.filter((one) => passesFilter(one, 'needsAttention')).length;
  return { ...report, cases, totals: { ...report.totals, needsAttention } };
}
