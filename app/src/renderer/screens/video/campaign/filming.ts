// Orders the videos of the approved concepts. Each video is paid for, so it is ordered only once, and only as it was
// approved.
import { isUnanswered } from '../../../shared/unanswered.ts';
import { readJob, type Job } from '../records.ts';
import { t } from '../words.ts';
import { conceptsToFilm, type Concept } from './records.ts';

/** The part of a campaign that concerns its videos. */
export interface ToFilm {
  concepts: Concept[];
  jobs: Record<string, Job>;
  isFilming: boolean;
  error: string;
}

interface Ways {
  /**
   * Whether the price and the choices on display still hold. If they don't, the new ones are shown and `isFilming` is
   * false again.
   */
  isShown(): Promise<boolean>;
  /** Runs the order of one video. If it fails, the campaign already says why. */
  place(order: () => Promise<void>): Promise<unknown>;
  send(concept: Concept): Promise<Job>;
  /** Runs after each order, also after a failed one. */
  sent(): Promise<unknown>;
  changed(): void;
  /** The sentence for a failure. */
  failed(failure: unknown): string;
}

/**
 * Sends one order after the other. Answers false if there was nothing to order, or if the price or the choices had
 * changed.
 */
export async function filmApproved(
  work: ToFilm,
  { isShown, place, send, sent, changed, failed }: Ways,
): Promise<boolean> {
  const wanted = conceptsToFilm(work.concepts, work.jobs);
  if (!wanted.length || work.isFilming) return false;
  Object.assign(work, { isFilming: true, error: '' });
  changed();
  if (!(await isShown())) {
    work.error = t('seen_changed');
    changed();
    return false;
  }
  for (const concept of wanted) {
    const { id, videoPrompt } = concept;
    // the owner may have changed or rejected the concept while the earlier ones were sent
    const now = work.concepts.find((one) => one.id === id);
    if (now && (now.videoPrompt !== videoPrompt || !conceptsToFilm([now], work.jobs).length)) continue;
    const put = (job: Job) => {
      work.jobs = { ...work.jobs, [id]: job };
      changed();
    };
    const sending = {
      ...readJob({ prompt: videoPrompt }),
      id: `submitting_${Date.now()}_${id}`,
      conceptId: id,
    };
    put({ ...sending, status: 'submitting' });
    await place(async () => {
      try {
        put(await send(concept));
      } catch (failure) {
        const error = isUnanswered(failure) ? t('cr_vd_unknown_outcome') : failed(failure);
        work.error = `${concept.title}: ${error}`;
        put({ ...sending, status: 'failed', error });
        throw failure;
      }
    });
    await sent();
  }
  work.isFilming = false;
  changed();
  return true;
}
