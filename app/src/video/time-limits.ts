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
