/** A job's temporary files. They are deleted when the job ends. */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { shell } from '../../shell/index.ts';
import { jobFiles } from './needed-at-start.ts';

export type ScratchFiles = ReturnType<typeof openScratchFiles>;

export function openScratchFiles(jobId: string) {
  const files: string[] = [];
  const note = jobFiles.note(files);

  /** Creates a file for the owner's account only. Fails if it exists: anyone may write to the temporary folder. */
  function write(path: string, text: string): string {
    writeFileSync(path, text, { flag: 'wx', mode: 0o600 });
    files.push(path);
    note.write(files);
    return path;
  }

  /**
   * Deletes the files. False if one remains, which the app's next start deletes. Synchronous, as the app may be
   * quitting.
   */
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
    /**
     * Deletes the files, and then the note by which the next start of the app would delete them. Call only when the
     * program has ended, since it could write them again.
     */
    close: () => void (remove() && note.drop()),
  };
}
