import { MOST_NAMED, type InUse, type Uncovered } from '../../shared/records/restore.ts';
import type { WorkUndone } from '../../shared/records/work.ts';
import { inOwnDirection, isolate } from './isolate.ts';
import { t, tf, type WordKey } from './lookup.ts';

type Undone = Extract<WorkUndone, { ok: true }>;

/** A list of file names for a sentence, with the number of those not named, and "…" if there may be further ones. */
export function fileNames({ names, count, more }: Uncovered): string {
  const others = count - names.length;
  return [...names, ...(others > 0 ? [`+${others}`] : [])]
    .map(isolate)
    .concat(more ? '…' : [])
    .join(', ');
}

/** Says which programs the owner has to close first. */
export const inUseText = (files: InUse) =>
  tf('restore_refused_in_use', {
    programs: inOwnDirection(files.programs.join(', ')),
    files: fileNames(files),
  });

/** Names files or folders whose disk the owner has to connect first, or that are in a closed encrypted folder. */
export const awayText = (away: string[] = []) =>
  away.length
    ? `${fileNames({ names: away.slice(0, MOST_NAMED), count: away.length })}: ${t('restore_refused_disk_away')}`
    : '';

/** Names files that agents have changed or deleted in other folders, which have restore points of their own. */
export const elsewhereText = (changed?: Uncovered) =>
  changed ? tf('restore_point_elsewhere', { files: fileNames(changed) }) : '';

/** Says in which programs restored files have to be opened anew; empty if there are none. */
export const openAnewText = (files?: InUse, key: WordKey = 'restore_open_anew') =>
  files
    ? tf(key, {
        programs: inOwnDirection(files.programs.join(', ')),
        files: fileNames(files),
      })
    : '';

/** What the owner has to do or check after an undo, or after some changes were brought from a private copy. */
export const adviceText = ({ open_anew, changed_together }: Pick<Undone, 'open_anew' | 'changed_together'>) =>
  [
    openAnewText(open_anew),
    changed_together ? tf('work_changed_together', { files: fileNames(changed_together) }) : '',
  ]
    .filter(Boolean)
    .join('\n');
