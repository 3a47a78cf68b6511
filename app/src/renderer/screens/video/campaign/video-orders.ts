// Orders the videos of the approved concepts. Each is paid for, so it is ordered only once, and as approved.
import { isUnanswered } from '../../../shared/unanswered.ts';
import { readJob, type Job } from '../records.ts';
import { t } from '../words.ts';
import { conceptsToOrder, type Concept } from './records.ts';

/** The part of a campaign that concerns its videos. */
interface VideoOrders {
  concepts: Concept[];
  jobs: Record<string, Job>;
  isOrdering: boolean;
  error: string;
}

interface OrderSteps {
  /**
   * Returns whether price and choices are still as shown. If not, it has to show the new ones and set `isOrdering` to
   * false itself.
   */
  isShown(): Promise<boolean>;
  /** Runs the order of one video. It needn't show why an order has failed: `VideoOrders.error` says so. */
  place(order: () => Promise<void>): Promise<unknown>;
  send(concept: Concept): Promise<Job>;
  /** Runs after each order, also after a failed one. */
  sent(): Promise<unknown>;
  changed(): void;
  /** The sentence for a failure. */
  failed(failure: unknown): string;
}

/** Sends one order after the other. False if there are none, some are being sent, or price or choices changed. */
export async function orderApproved(
  work: VideoOrders,
  { isShown, place, send, sent, changed, failed }: OrderSteps,
): Promise<boolean> {
  const wanted = conceptsToOrder(work.concepts, work.jobs);
  if (!wanted.length || work.isOrdering) return false;
  Object.assign(work, { isOrdering: true, error: '' });
  changed();
  if (!(await isShown())) {
    work.error = t('seen_changed');
    changed();
    return false;
  }
  for (const concept of wanted) {
    const { id, videoPrompt } = concept;
    // the owner may have changed or rejected the concept while the orders before this one were sent
    const now = work.concepts.find((one) => one.id === id);
    if (now && (now.videoPrompt !== videoPrompt || !conceptsToOrder([now], work.jobs).length)) continue;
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
  work.isOrdering = false;
  changed();
  return true;
}
