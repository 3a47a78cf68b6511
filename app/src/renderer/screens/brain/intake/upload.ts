// Uploads one file into one notebook.
import type { ScreenContext } from '../../host/index.ts';
import type { BrainRoutes, UploadAnswer } from '../routes/index.ts';
import { LARGEST_DIGESTED, PIECE, piecesOf, uploadId } from './file-rules.ts';

export interface Upload {
  notebook: string;
  file: File;
  onProgress(share: number): void;
  /** True to skip the upload if the notebook already holds the file. */
  checkDuplicate?: boolean;
}

export async function uploadFile(
  ctx: ScreenContext,
  routes: BrainRoutes,
  { notebook, file, onProgress, checkDuplicate = true }: Upload,
): Promise<UploadAnswer> {
  if (checkDuplicate && (await isThere(routes, notebook, file))) return { duplicate: true, source: '' };
  if (file.size <= PIECE) {
    onProgress(0.1);
    const [whole] = await ctx.filesOf([file], 'files');
    const answer = await routes.sendWhole(notebook, whole!);
    onProgress(1);
    return answer;
  }

  const pieces = piecesOf(file.size);
  const about = {
    upload_id: uploadId(file.name),
    filename: file.name,
    content_type: file.type || 'application/octet-stream',
    total_size: file.size,
    total_chunks: pieces.length,
  };
  let answer: UploadAnswer = { duplicate: false, source: '' };
  for (const [index, [from, to]] of pieces.entries()) {
    const data = new Uint8Array(await file.slice(from, to).arrayBuffer());
    const piece = { field: 'chunk', name: file.name, type: 'application/octet-stream', data };
    answer = await routes.sendPiece(notebook, piece, { ...about, chunk_index: index });
    onProgress((index + 1) / pieces.length);
  }
  return answer;
}

/** Whether the notebook already holds the file. If that can't be found out, the file is sent. */
async function isThere(routes: BrainRoutes, notebook: string, file: File) {
  try {
    const file_sha256 = await digestOf(file);
    const about = { file_sha256, filename: file.name, size_bytes: file.size };
    return !!file_sha256 && (await routes.isDuplicate(notebook, about));
  } catch {
    return false;
  }
}

/** The file's SHA-256 digest; empty if the file is too large to hold in memory. */
async function digestOf(file: File): Promise<string> {
  if (file.size > LARGEST_DIGESTED) return '';
  const digest = await crypto.subtle.digest('SHA-256', await file.arrayBuffer());
  return [...new Uint8Array(digest)].map((byte) => byte.toString(16).padStart(2, '0')).join('');
}
