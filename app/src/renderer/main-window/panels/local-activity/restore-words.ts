// What a restore will do and what it did, in the same numbers.
import type {
  CheckpointSummary,
  RestoreCounts,
  RestorePreview,
  RestoreResult,
  Uncovered,
} from '../../../../shared/records/restore.ts';
import { fileNames } from '../../../words/file-names.ts';
import { isolate } from '../../../words/isolated.ts';
import { t, tf } from '../../../words/lookup.ts';

export function previewText({ restore, bring_back, remove, remove_skipped, lost }: RestorePreview): string {
  const counts = tf('restore_point_preview', { restore: restore + bring_back, remove });
  return lines(counts, lostText(lost), remove_skipped && t('restore_point_newer_stay'));
}

export function resultText(result: RestoreResult): string {
  return lines(
    countsText(result),
    failedText(result.failed, result.failed_count),
    lostText(result.lost),
    result.remove_skipped && t('restore_point_newer_stay'),
  );
}

/** What the point holds, and what it doesn't. */
export function heldText({ files, uncovered }: CheckpointSummary): string {
  const covers = tf('restore_point_covers', { files });
  return lines(
    covers,
    uncovered?.count ? tf('restore_point_uncovered', { files: fileNames(uncovered) }) : '',
    uncovered?.more && t('restore_point_uncovered_more'),
  );
}

const lostText = (lost?: Uncovered) => lost && tf('restore_point_lost', { files: fileNames(lost) });

export const countsText = ({ came_back, removed }: RestoreCounts) =>
  tf('restore_point_done', { restored: came_back, removed });

/** Each of `failed` is a name, ": " and the system's reason. Empty when nothing failed. */
export function failedText(failed: string[], count: number): string {
  if (!count) return '';
  const names = failed.map((file) => isolate(file.replace(/: [^:]*$/, '')));
  if (count > names.length) names.push('…');
  return tf('restore_point_failed', { n: count, names: names.join(', ') });
}

const lines = (...all: (string | undefined)[]) => all.filter(Boolean).join('\n');
