/** The owner puts another version in a file's place. The log can take that back like any write of an agent. */
import { chmod, readFile, stat } from 'node:fs/promises';
import { sha256 } from '../foundation/file-digest.ts';
import { unlessMissing } from '../foundation/file-errors.ts';
import { shell } from '../shell/index.ts';
import { record } from './activity-log.ts';
import { LARGEST_BACKUP } from './backups.ts';
import { writeUndoably } from './undoable-write.ts';

export const CHANGED_MEANWHILE = 'it was changed just now';

interface OwnersWrite {
  source: string;
  /** What the source held when the owner decided; with other bytes nothing is written. */
  digest?: string;
  target: string;
  row: { owner_id: string; agent_id?: string; answer: string };
}

export async function writeAsOwner({ source, digest, target, row }: OwnersWrite) {
  const [bytes, { mode }] = await Promise.all([readFile(source), stat(source)]);
  if (digest !== undefined && sha256(bytes) !== digest) throw new Error(CHANGED_MEANWHILE);
  await recycleWhatNoBackupHolds(target);
  const written = await writeUndoably(target, bytes, { overwrite: true });
  // a new script stays a script; memory sticks know no modes
  if (written.created_new) await chmod(written.resolved_path, mode & 0o777).catch(() => {});
  const decision = { decided_by: 'owner', status: 'completed' } as const;
  await record({ type: 'action', kind: 'write_file', subject: target, ...row, ...decision, ...written });
}

/** Without a recycle bin this fails, and the file stays. */
async function recycleWhatNoBackupHolds(target: string) {
  const present = await unlessMissing(stat(target));
  if (present?.isFile() && present.size > LARGEST_BACKUP) await shell.desktop.trash(target);
}
