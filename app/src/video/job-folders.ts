/** Temporary folders for making and reading videos, deleted after the work, or by the next start after a crash. */
import { randomBytes } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { leftovers } from '../foundation/leftovers.ts';
import { shell } from '../shell/index.ts';

const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 5 });

export const videoJobs = leftovers<string>('video-job', async (folder) => {
  if (/^[jp][\da-f]{12}$/.test(basename(folder))) await removeFolder(folder);
});

export async function withJobFolder<Result>(
  kind: 'render' | 'probe',
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  const name = (kind === 'render' ? 'j' : 'p') + randomBytes(6).toString('hex');
  const folder = join(shell.app.folder('profile'), 'video-jobs', name);
  const isKept = kind === 'render' && process.env['QV_VIDEO_KEEP_JOBS'] === '1';
  const note = isKept ? undefined : videoJobs.note(folder);
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    return await work(folder);
  } finally {
    if (!isKept) await removeFolder(folder);
    note?.drop();
  }
}
