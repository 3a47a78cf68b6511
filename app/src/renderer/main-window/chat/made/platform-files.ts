// Files that need the owner's session. The main process fetches and saves them; the page only names them.
import { checkedPath } from '../../../../shared/platform-path.ts';
import type { MediaResult } from '../../../../shared/records/media.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t, tf } from '../../../words/lookup.ts';

type Fetched = Pick<MediaResult, 'status' | 'data_url'>;

/** Where the file was saved, or why it wasn't; undefined if the owner closed the dialog. */
type Saved = { path: string } | { whyNot: () => string } | undefined;

/** How many Base64 characters are decoded before the page may do other work. Must be a multiple of four. */
const sliceLength = 2 ** 21;

/** Fetches a file for the page. Never throws. Refuses a path that could lead somewhere else than it seems to. */
export async function fetchMedia(path: string): Promise<Fetched> {
  if (!checkedPath(path)) return { status: 'refused', data_url: '' };
  return qv2OfOpenBusiness()
    .mediaFetch(path)
    .catch((): Fetched => ({ status: 'error', data_url: '' }));
}

/** The bytes of a data URL, so that the page needn't keep the file as text. */
export async function blobOf(dataUrl: string): Promise<Blob> {
  const start = dataUrl.indexOf(',') + 1;
  const [, type = 'application/octet-stream'] = /^data:([^;,]+)/.exec(dataUrl.slice(0, start)) ?? [];
  const parts: Blob[] = [];
  for (let at = start; at < dataUrl.length; at += sliceLength) {
    const letters = atob(dataUrl.slice(at, at + sliceLength));
    const bytes = new Uint8Array(letters.length);
    for (let index = 0; index < letters.length; index++) bytes[index] = letters.charCodeAt(index);
    parts.push(new Blob([bytes]));
    await scheduler.yield();
  }
  return new Blob(parts, { type });
}

/** Asks the owner where to save the file, and saves it. A failure is returned as `whyNot`, never thrown. */
export async function saveAs(url: string, title: string): Promise<Saved> {
  const failed = (reason: () => string) => ({ whyNot: () => tf('download_failed', { status: reason() }) });
  try {
    const result = await qv2OfOpenBusiness().downloadArtifact({ url, title, save_as: true });
    if (result.ok) return { path: result.saved_path };
    if (result.status === 'cancelled') return undefined;
    if (result.status === 'too_large') return failed(() => t('download_too_large'));
    if (result.status === 'expired') return failed(() => t('err_not_found'));
    const status = 'http_status' in result ? result.http_status : 0;
    return failed(() => friendlyError({ message: result.status, status }));
  } catch (failure) {
    return failed(() => friendlyError(failure));
  }
}
