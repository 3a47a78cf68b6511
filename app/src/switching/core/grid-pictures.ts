// Takes pictures of a list while it is scrolled and paged, within the screen's limits on pictures.
import { messageOf } from '../../shared/error-mark.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { Pass } from './pass.ts';
import type { Pictures } from './pictures.ts';
import type { CapturedScreen } from './screen-capture.ts';
import type { ScreenMeta } from './screen-meta.ts';
import type { CrawlSettings } from './settings.ts';
import { hashString } from './url-identity.ts';

interface GridSnapshot {
  image: string;
  status?: string;
  [field: string]: unknown;
}

interface VisualCapture {
  snapshots: GridSnapshot[];
  skipped_snapshots: number;
  bytes?: number;
  incomplete_reason?: string;
}

/** The rows that are visible in a picture, and their places in the list. */
interface GridView {
  rows: string[][];
  idx: string[];
  column_indices: number[];
}

const within = (value: number, most: number) => Math.min(most, Math.max(0, Number(value) || 0));

function visualOf({ meta }: CapturedScreen): VisualCapture {
  const visual = meta['visual_capture'] as VisualCapture | undefined;
  return visual ?? ((meta as ScreenMeta)['visual_capture'] = { snapshots: [], skipped_snapshots: 0 });
}

/** Marks pictures whose arrival the platform hasn't confirmed. */
export function noteLost(screen: CapturedScreen, images: string[]) {
  const visual = visualOf(screen);
  for (const snapshot of visual.snapshots)
    if (images.includes(snapshot.image)) snapshot.status = 'upload_unconfirmed';
  visual.skipped_snapshots += images.length;
  visual.incomplete_reason = 'server_did_not_confirm_images';
}

export type GridPictures = ReturnType<typeof makeGridPictures>;

/** Takes the pictures of the lists in one document of a screen: the page itself or the frame with its real content. */
export function makeGridPictures(
  pass: Pass,
  { visualSnapshotsPerScreen, visualBytesPerScreen }: CrawlSettings,
  { exec }: PageCalls,
  { stable }: Pictures,
  hasTime: () => boolean,
) {
  const files: Record<string, string> = {};
  const met = new Set<string>();
  const visual = visualOf(pass.screen);
  const mostBytes = within(visualBytesPerScreen, 32_000_000);
  let skipped = 0;
  let tookMs = 0;

  function skip(reason: string) {
    skipped++;
    visual.skipped_snapshots++;
    visual.incomplete_reason = reason;
  }

  return {
    files,
    hasSkipped: () => skipped > 0,
    tookMs: () => tookMs,
    async take(grid: number, { rows, idx, column_indices }: GridView) {
      const seen = [pass.frameId ?? 0, grid, column_indices, idx, rows];
      const fingerprint = hashString(JSON.stringify(seen));
      if (met.has(fingerprint)) return;
      met.add(fingerprint);
      const bytes = visual.bytes ?? 0;
      const isFull = visual.snapshots.length >= within(visualSnapshotsPerScreen, 64) || bytes >= mostBytes;
      if (!hasTime()) return skip('grid_time_budget');
      if (isFull) return skip('visual_budget');
      const began = Date.now();
      await exec(page.swGridRead, [{ metaIndex: grid, reveal: true }], pass.frameId).catch(() => null);
      const { data, quality } = await stable(false).catch((failure: unknown) => {
        if (messageOf(failure) !== 'source_visual_unstable') throw failure;
        return { data: '', quality: {} }; // the rows of a list that never stops moving are read without pictures
      });
      tookMs += Date.now() - began;
      const size = Math.ceil((data.slice(data.indexOf(',') + 1).length * 3) / 4);
      if (!data) return skip('screenshot_failed');
      if (bytes + size > mostBytes) return skip('visual_byte_budget');
      const image = `view_${String(visual.snapshots.length + 1).padStart(3, '0')}`;
      files[image] = data;
      visual.bytes = bytes + size;
      visual.snapshots.push({
        image,
        frame_url: pass.frame?.url ?? '',
        grid,
        columns: column_indices,
        row_indices: idx.slice(0, 40),
        scope: 'visible_grid_window',
        fingerprint,
        ...quality,
      });
    },
  };
}
