/**
 * Some programs map their database into memory and change it there. Linux then notes only the time of the first change,
 * until it has written the file to the disk, up to half a minute later. Further changes in that time can't be noticed.
 */
import { flushFile } from './atomic-write.ts';
import { UNWRITTEN_MS } from './file-facts.ts';
import { mappedAmong } from './programs-using-files.ts';

/** Makes Linux note the next change in mapped memory too. `changedAt` has the files' times as they were noted last. */
export async function noteNextChanges(changedAt: Iterable<[path: string, time: number]>) {
  const since = Date.now() - UNWRITTEN_MS;
  const recent = [...changedAt].flatMap(([path, time]) => (time > since ? path : []));
  // if a file can't be flushed, its next change is only noticed later
  for (const path of await mappedAmong(recent)) await flushFile(path).catch(console.error);
}
