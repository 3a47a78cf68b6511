// Describes what a restore point contains, and what a restore has done.
import type {
  CheckpointSummary,
  RestoreCounts,
  RestorePreview,
  RestoreResult,
  Uncovered,
} from '../../../../shared/records/restore.ts';
import { awayText, elsewhereText, fileNames, openAnewText } from '../../../words/file-names.ts';
import { t, tf } from '../../../words/lookup.ts';
import { stillRunningText } from '../../../words/running-commands.ts';

export function resultText(result: RestoreResult): string {
  const { staying } = result;
  return lines(
    countsText(result, result.removed_files),
    result.at_work && t('restore_at_work'),
    stillRunningText(result.commands),
    // somebody else, such as the owner, has worked on these. Whether they still fit, only the owner can tell
    staying && result.undo_point && tf('restore_point_others_stay', { files: fileNames(staying) }),
    failedText(result.failed, result.failed_count),
    leftText(result.changed, result.changed_count),
    lostText(result.lost),
    elsewhereText(result.changed_elsewhere),
    awayText(result.away),
    result.remove_skipped && t('restore_point_newer_stay'),
    openAnewText(result.open_anew),
    result.lack_rights && tf('restore_point_lack_rights', { files: fileNames(result.lack_rights) }),
  );
}

/** Says what the restore point contains, and which files are missing from it. */
export function heldText({ files, uncovered }: CheckpointSummary): string {
  const covers = tf('restore_point_covers', { files });
  return lines(
    covers,
    uncovered?.count ? tf('restore_point_uncovered', { files: fileNames(uncovered) }) : '',
    uncovered?.more && t('restore_point_uncovered_more'),
  );
}

export const lostText = (lost?: Uncovered) =>
  lines(
    lost?.count ? tf('restore_point_lost', { files: fileNames(lost) }) : '',
    lost?.more && t('restore_point_uncovered_more'),
  );

/**
 * Says that nothing has changed, or names the changed files that can't be restored. If the folder has too many files to
 * back up all of them, says that too.
 */
export const nothingText = ({ lost, changed_elsewhere }: RestorePreview) =>
  lines(!lost?.count && t('restore_point_nothing'), lostText(lost), elsewhereText(changed_elsewhere));

export const countsText = ({ came_back, removed }: RestoreCounts, names?: Uncovered) =>
  tf('restore_point_done', {
    restored: came_back,
    removed: names ? `${removed} (${fileNames(names)})` : removed,
  });

/** The text about files that couldn't be restored; empty if there are none. `failed` has "name: reason". */
export function failedText(failed: string[], count: number): string {
  const names = failed.map((file) => file.replace(/: [^:]*$/, ''));
  return count ? tf('restore_point_failed', { n: count, names: fileNames({ names, count }) }) : '';
}

const leftText = (names: string[], count: number) =>
  count ? tf('restore_point_left', { n: count, names: fileNames({ names, count }) }) : '';

const lines = (...all: (string | false | undefined)[]) => all.filter(Boolean).join('\n');
