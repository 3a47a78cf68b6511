// Uploads several files one by one, each with its own progress line.
import { holdWork, releaseWork, type UnsavedWork } from '../../../shared/unsaved-work.ts';
import { formatNumber } from '../../../words/figures.ts';
import { h, type ScreenContext } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { UploadAnswer } from '../routes/index.ts';
import { t } from '../words.ts';
import type { GivenFiles } from './dropped-files.ts';
import { batchOf } from './file-rules.ts';
import { uploadFile, type Upload } from './upload.ts';

export interface ProgressRow {
  node: HTMLElement;
  /** Shows how much is done: `share` is from 0 to 1. Without `text` the line keeps its text. */
  set(share: number, text?: string): void;
  fail(text: string): void;
}

export function progressRow(name: string): ProgressRow {
  const bar = h('progress', { max: 1, value: 0, ariaLabel: name });
  const line = h('span.ns-faint', { role: 'status' });
  const node = h('.brain-progress', h('bdi.brain-progress-name', name), bar, line);
  function set(share: number, text?: string) {
    bar.value = share;
    bar.hidden = share >= 1;
    if (text !== undefined && line.textContent !== text) line.textContent = text;
  }
  return {
    node,
    set,
    fail(text) {
      set(1, text);
      line.className = 'write-why';
      line.role = 'alert';
    },
  };
}

/** Returns the files to send. Tells the owner how many are left out, and why. Asks first if several are to be sent. */
export async function confirmBatch(
  ctx: ScreenContext,
  { files: given, unreadable }: GivenFiles,
): Promise<File[]> {
  const { files, otherTypes, tooMany } = batchOf(given);
  const n = (count: number) => ({ n: formatNumber(count) });
  const leftOut = [
    otherTypes && t('left_out_types', n(otherTypes)),
    tooMany && t('left_out_many', n(tooMany)),
    unreadable && t('left_out_unreadable', n(unreadable)),
  ]
    .filter(Boolean)
    .join(' ');
  if (!files.length) {
    ctx.toast(otherTypes ? t('no_supported_files') : leftOut || t('no_supported_files'), 'error');
    return [];
  }
  if (files.length === 1) {
    if (leftOut) ctx.toast(leftOut);
    return files;
  }
  const wanted = await ctx.confirm(leftOut || t('upload_hint'), {
    title: t('confirm_upload', n(files.length)),
    ok: t('upload'),
  });
  return wanted ? files : [];
}

export type Send = (file: File, upload: (to: Omit<Upload, 'file'>) => Promise<UploadAnswer>) => Promise<void>;

/**
 * Uploads files one after the other, even if the owner leaves the screen. If the owner closes the window meanwhile, the
 * app asks first.
 */
export async function sendOneByOne({ ctx, routes }: Brain, files: File[], send: Send) {
  const work: UnsavedWork = { name: ctx.title, outlivesScreens: true, kind: 'coming' };
  holdWork(work);
  try {
    for (const file of files) await send(file, (to) => uploadFile(ctx, routes, { ...to, file }));
  } finally {
    releaseWork(work);
  }
}
