/** Loads files for which the owner's session is needed. Returns failures as a status that the window can show. */
import { dataAddress } from '../foundation/data-address.ts';
import { errorCode } from '../foundation/file-errors.ts';
import { readBodyLimited } from '../foundation/limited-body.ts';
import { apiBase } from '../platform/client.ts';
import { requestAddress } from '../platform/request.ts';
import { cut } from '../shared/cut.ts';
import { messageOf } from '../shared/error-mark.ts';
import { checkedPath, isAccountFile } from '../shared/platform-path.ts';
import type { MediaResult, NotFetched, RefusedStatus } from '../shared/records/media.ts';

const PLAYABLE_EXT = /\.(mp4|webm|mov|m4v|mp3|wav|m4a|ogg|aac|opus)$/i;
const MAX_INLINE_BYTES = 12 * 1024 * 1024;
export const MAX_INLINE_PLAYABLE_BYTES = 64 * 1024 * 1024;

const STATUS_WORDS: Record<number, RefusedStatus> = {
  401: 'unauthorized',
  403: 'forbidden',
  404: 'not_found',
  410: 'expired',
};

export async function fetchMedia(
  livePath: string,
  { epoch }: { epoch?: unknown } = {},
): Promise<MediaResult> {
  const nothing = { epoch, data_url: '' };
  const checked = validatePath(livePath);
  if (!checked.ok) return { status: 'refused', reason: checked.reason, ...nothing };

  const limit = PLAYABLE_EXT.test(checked.path) ? MAX_INLINE_PLAYABLE_BYTES : MAX_INLINE_BYTES;
  // the time in the address avoids caches, since a live picture changes under the same path
  const fetched = await fetchBytes(`${apiBase()}${checked.path}?t=${Date.now()}`, limit);
  if (fetched.status !== 'ok') return { ...fetched, ...nothing };
  const { body, type, lastModified } = fetched;
  if (!body.length) return { status: 'empty', ...nothing };

  const content_type = type || 'image/jpeg';
  return {
    status: 'ok',
    epoch,
    data_url: await dataAddress(content_type, body),
    bytes: body.length,
    content_type,
    fetched_at: new Date().toISOString(),
    last_modified: lastModified,
  };
}

/** The path without its query, if it is in one of the platform's media folders. */
function validatePath(given: unknown): { ok: true; path: string } | { ok: false; reason: string } {
  const text = String(given ?? '').trim();
  if (!text.startsWith('/')) return { ok: false, reason: 'not a platform path' };
  const path = checkedPath(text);
  if (!path) return { ok: false, reason: 'malformed path' };
  return isAccountFile(path) ? { ok: true, path } : { ok: false, reason: 'not a media path' };
}

interface FetchedBytes {
  status: 'ok';
  body: Buffer;
  /** The content type without parameters such as the charset; empty if unknown. */
  type: string;
  lastModified: string;
}

/** Loads a file from a full address, unless it has more than `limit` bytes. Only the platform gets the session. */
export async function fetchBytes(address: string, limit: number): Promise<FetchedBytes | NotFetched> {
  try {
    const answer = await requestAddress(address, { business: false });
    const { ok, status, headers } = answer;
    if (!ok) {
      await answer.body?.cancel();
      return { status: statusOf(status), http_status: status };
    }
    return {
      status: 'ok',
      body: await readBodyLimited(answer, limit),
      type: (headers.get('content-type') ?? '').replace(/;.*/, '').trim(),
      lastModified: headers.get('last-modified') ?? '',
    };
  } catch (failure) {
    const status = errorCode(failure) === 'too_large' ? 'too_large' : 'offline';
    return { status, reason: cut(messageOf(failure), 160) };
  }
}

const statusOf = (status: number) => STATUS_WORDS[status] ?? (status >= 500 ? 'server_error' : 'error');
