/** The files that exist only while one job runs. */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { shell } from '../../shell/index.ts';
import { jobFiles } from './surroundings.ts';

export type ScratchFiles = ReturnType<typeof openScratchFiles>;

export function openScratchFiles(jobId: string) {
  const files: string[] = [];
  const note = jobFiles.note(files);

  /** The temporary folder is everybody's: nobody else may read the file, or have put something in its place. */
  function write(path: string, text: string): string {
    writeFileSync(path, text, { flag: 'wx', mode: 0o600 });
    files.push(path);
    note.write(files);
    return path;
  }

  /** In this very turn, since a quit waits for nothing. False when one is left for the next start. */
  function remove(): boolean {
    let areGone = true;
    for (const file of files) {
      try {
        rmSync(file, { force: true });
      } catch (failure) {
        areGone = false;
        console.error(`a file of ${jobId} stays: ${(failure as Error).message}`);
      }
    }
    return areGone;
  }

  return {
    write,
    temporary: (name: string, text = '') =>
      write(join(shell.app.folder('temp'), `qv-${jobId}-${name}`), text),
    remove,
    /** Once no program can write them anew. */
    close: () => void (remove() && note.drop()),
  };
}
