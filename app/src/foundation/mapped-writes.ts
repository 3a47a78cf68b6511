/**
 * Some databases are changed through their program's memory. Linux then notes the time of the first change only, until
 * the file has been written to the disk, which takes up to half a minute: what is changed meanwhile can't be seen.
 */
import { flushFile } from './atomic-write.ts';
import { mappedAmong } from './programs-using-files.ts';

/** Linux has written a change to the disk after this time, also on a busy computer. */
const UNWRITTEN_MS = 60_000;

/** Makes Linux note the next change of such files too. `changedAt` has the files' times as they were noted last. */
export async function noteNextChanges(changedAt: Iterable<[path: string, time: number]>) {
  const since = Date.now() - UNWRITTEN_MS;
  const recent = [...changedAt].flatMap(([path, time]) => (time > since ? path : []));
  // a file that can't be flushed is only noted later
  for (const path of await mappedAmong(recent)) await flushFile(path).catch(console.error);
}
