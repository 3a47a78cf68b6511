// Uploads a file in pieces, so that an interrupted upload goes on where it stopped.
import { route } from '../../../../shared/platform-path.ts';
import { isUnanswered } from '../../../shared/unanswered.ts';
import { asNumber, asRecord, asText, type ScreenContext } from '../../host/index.ts';

const PIECES = '/api/content/uploads/';
/** Ends the upload if the platform asks for the same piece again and again. */
const MOST_PIECES = 2000;

interface UploadOptions {
  note?: string;
  /** Gets the share of the file that has arrived, from 0 to 1. */
  onProgress?(share: number): void;
}

const failureOf = (status: number, answer: unknown, code = 'error', cause?: unknown) => {
  const told = asRecord(answer);
  const detail = asRecord(told.detail);
  const message = asText(told.message) || asText(told.detail) || asText(detail.message);
  return Object.assign(new Error(message, { cause }), {
    status,
    code: asText(told.code) || asText(detail.code) || code,
  });
};

/**
 * Uploads a file as the next version of an item (a piece of content in the social hub), even after the screen was left.
 * Returns the platform's last answer.
 */
export async function uploadVersion(
  ctx: ScreenContext,
  item: string,
  file: File,
  { note = '', onProgress }: UploadOptions = {},
): Promise<Record<string, unknown>> {
  const details = { filename: file.name, size_bytes: file.size, note };
  const session = asRecord(await ctx.api('ASK', route`/api/content/items/${item}/uploads`, details));
  const path = PIECES + asText(session.upload_url).split(PIECES).at(-1);
  const step = asNumber(session.chunk_bytes) || file.size;

  let offset = 0;
  for (let sent = 0; offset < file.size && sent < MOST_PIECES; sent++) {
    const end = Math.min(offset + step, file.size);
    const bytes = new Uint8Array(await file.slice(offset, end).arrayBuffer());
    const range = `bytes ${offset}-${end - 1}/${file.size}`;
    const { status, data } = await ctx
      .send(`PUT ${path}`, ctx.qv2.screen.putChunk(path, bytes, range))
      .catch((failure: unknown) => {
        // a lost answer counts as incomplete, not as unknown: sending the file again does no harm
        throw isUnanswered(failure) ? failureOf(0, {}, 'incomplete', failure) : failure;
      });
    const answer = asRecord(data);
    if (status === 409 && typeof answer.offset === 'number') {
      offset = answer.offset;
      continue;
    }
    if (status < 200 || status >= 300) throw failureOf(status, answer);
    offset = end;
    onProgress?.(offset / file.size);
    if (answer.complete === true) return answer;
  }
  throw failureOf(0, {}, 'incomplete');
}
