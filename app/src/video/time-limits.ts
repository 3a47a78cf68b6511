/** Rejects with `reason` if the work takes longer than `ms`. The work itself isn't stopped. */
import { inTime } from '../foundation/in-time.ts';

export async function within<Result>(ms: number, work: Promise<Result>, reason: string): Promise<Result> {
  const answer = await inTime(
    ms,
    work.then((value) => ({ value })),
  );
  if (!answer) throw new Error(reason);
  return answer.value;
}

const UNANSWERED_MS = 30_000;

/** Waits for an answer. The time limit is only for its beginning; its body may take any time. */
export async function answerOf(
  ask: (signal: AbortSignal) => Promise<Response>,
  signal?: AbortSignal,
): Promise<Response> {
  const silence = new AbortController();
  const deadline = setTimeout(() => silence.abort(new Error('transfer stalled')), UNANSWERED_MS);
  try {
    return await ask(signal ? AbortSignal.any([signal, silence.signal]) : silence.signal);
  } finally {
    clearTimeout(deadline);
  }
}
