// A file on its way to the platform in pieces, which an interruption doesn't send back to the start.
import { route } from '../../../../shared/platform-path.ts';
import { isUnanswered } from '../../../shared/unanswered.ts';
import { asNumber, asRecord, asText, type ScreenContext } from '../../host/index.ts';

const PIECES = '/api/content/uploads/';
/** A platform that always asks for the same piece again doesn't keep us forever. */
const MOST_PIECES = 2000;

export interface UploadOptions {
  note?: string;
  /** Hears the share that has arrived, from 0 to 1. */
  onProgress?(share: number): void;
}

const failureOf = (status: number, answer: unknown, code = 'error') => {
  const told = asRecord(answer);
  const detail = asRecord(told.detail);
  const message = asText(told.message) || asText(told.detail) || asText(detail.message);
  return Object.assign(new Error(message), {
    status,
    code: asText(told.code) || asText(detail.code) || code,
  });
};

/**
 * Makes a file the next version of an item, and answers what the platform said of the last piece. One piece is read and
 * sent at a time. It goes on after the screen has left.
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
        // a piece may come twice: the platform says where to go on
        throw isUnanswered(failure) ? failureOf(0, {}, 'incomplete') : failure;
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
