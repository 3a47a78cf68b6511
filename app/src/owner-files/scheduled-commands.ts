/**
 * Notices which lines a command takes out of the owner's list of scheduled commands ("crontab"): an agent that only adds
 * its own may replace the whole list. The system keeps it where this account can't read files, so no restore point has
 * it.
 */
import { execFile } from 'node:child_process';

/** The returned function gives the lines that have gone since, each after "crontab: ". Undefined if there are none. */
export async function watchSchedule() {
  const before = await scheduled();
  if (!before?.length) return undefined;
  return async (): Promise<string[]> => {
    const now = await scheduled();
    return now ? before.filter((line) => !now.includes(line)).map((line) => `crontab: ${line}`) : [];
  };
}

/** The lines of the list; none if the owner has no list. Undefined if the system doesn't tell. */
export function scheduled(): Promise<string[] | undefined> {
  return new Promise((resolve) => {
    execFile('crontab', ['-l'], { timeout: 1000 }, (failure, printed) => {
      const isTold = !failure || failure.code === 1;
      resolve(isTold ? printed.split('\n').filter((line) => line.trim()) : undefined);
    });
  });
}
