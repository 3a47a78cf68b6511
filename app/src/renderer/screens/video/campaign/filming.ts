// The approved concepts on their way to be filmed: each is paid for, so each is sent once, and only as it was approved.
import { isUnanswered } from '../../../shared/unanswered.ts';
import { readJob, type Job } from '../records.ts';
import { t } from '../words.ts';
import { conceptsToFilm, type Concept } from './records.ts';

/** A campaign, as far as its videos go. */
export interface ToFilm {
  concepts: Concept[];
  jobs: Record<string, Job>;
  isFilming: boolean;
  error: string;
}

interface Ways {
  /** Whether the price and the choices in sight still hold. Else they are drawn anew, of a campaign that no longer films. */
  isShown(): Promise<boolean>;
  /** Follows one video, whose failure has also been noted in the campaign. */
  place(order: () => Promise<void>): Promise<unknown>;
  send(concept: Concept): Promise<Job>;
  /** After each, whatever became of it. */
  sent(): Promise<unknown>;
  changed(): void;
  /** A refusal in words. */
  failed(failure: unknown): string;
}

/** One call after the other. Answers whether there was anything to send. */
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
    // the owner may have changed it, or thought better of it, while the ones before it were sent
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
